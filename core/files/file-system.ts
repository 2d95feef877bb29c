import type { posix } from 'node:path'
import { RpcError } from '#rpc/errors'
import type { FsEntryType } from '#rpc/types'
import { shownName } from './names.ts'

export const PERMISSION_BITS = 0o7777

export interface Facts {
  size: number
  /** File type bits and permission bits. */
  mode: number
  /** In milliseconds. */
  mtime: number
  uid?: number
  gid?: number
}

export interface Child {
  name: string
  facts: Facts
}

/** "create" refuses a name that exists, "continue" one that does not. */
export type Opening = 'read' | 'create' | 'replace' | 'append' | 'continue'

export interface OpenFile {
  /** May give less than was asked for; nothing at the end of the file. */
  read(position: number, length: number): Promise<Buffer>
  /** Each begins where the one before it ended. They take effect in that order, without a wait between them. */
  write(position: number, bytes: Buffer): Promise<void>
  close(): Promise<void>
}

/** The files of this computer or of a host. Every failure has one of the SFTP kinds, or says that the way is gone. */
export interface FileSystem {
  readonly home: string
  readonly paths: typeof posix
  /** The most that one read or write may move. */
  readonly chunkBytes: number
  /** Where each read or write is costly, less than this is not worth it, however slow the line. */
  readonly leastChunkBytes?: number
  stat(path: string): Promise<Facts>
  lstat(path: string): Promise<Facts>
  /** Hands the entries over as they come; what `take` throws ends the list. Links are not followed. */
  list(path: string, take: (batch: Child[]) => void): Promise<void>
  realpath(path: string): Promise<string>
  readlink(path: string): Promise<string>
  symlink(targetPath: string, linkPath: string): Promise<void>
  /** Here and in `open` the user's mask takes bits from the mode. */
  mkdir(path: string, mode?: number): Promise<void>
  open(path: string, opening: Opening, mode?: number): Promise<OpenFile>
  rmdir(path: string): Promise<void>
  unlink(path: string): Promise<void>
  /** Refuses a name that exists. */
  rename(from: string, to: string): Promise<void>
  replace(from: string, to: string): Promise<void>
  truncate(path: string, size: number): Promise<void>
  chmod(path: string, mode: number): Promise<void>
  chown(path: string, uid: number, gid: number): Promise<void>
  /** In hex digits, made where the file lies. Nothing where that cannot be done. */
  sha256(path: string, signal: AbortSignal): Promise<string | undefined>
}

const TYPE_BITS = 0o170000
const TYPES: Record<number, FsEntryType> = { 0o100000: 'file', 0o040000: 'dir', 0o120000: 'symlink' }

export function typeOf({ mode }: Facts): FsEntryType {
  return TYPES[mode & TYPE_BITS] ?? 'other'
}

const MESSAGES = {
  SFTP_NO_SUCH_FILE: 'No such file or folder',
  SFTP_PERMISSION_DENIED: 'Permission denied',
  SFTP_NOT_EMPTY: 'The folder is not empty',
  SFTP_EXISTS: 'The name exists already',
  SFTP_FAILURE: 'The operation failed',
}

export type FileErrorKind = keyof typeof MESSAGES

export function fileError(kind: FileErrorKind, path: string, message = MESSAGES[kind]): RpcError {
  return new RpcError(kind, `${message}: ${shownName(path)}`, { path })
}

export function hasKind(error: unknown, kind: FileErrorKind): boolean {
  return error instanceof RpcError && error.kind === kind
}

/** What was asked for, or nothing where the file is not there. */
export function unlessMissing<Value>(asked: Promise<Value>): Promise<Value | undefined> {
  return asked.catch((error: unknown) => {
    if (!hasKind(error, 'SFTP_NO_SUCH_FILE')) throw error
    return undefined
  })
}
