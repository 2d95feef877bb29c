import type { posix } from 'node:path'
import { RpcError } from '#rpc/errors'
import type { FsEntryType } from '#core-model/files/fs-entry'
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

/** What can be changed of a file. Its owner is changed with its group. */
export type Changes = Partial<Pick<Facts, 'size' | 'mode' | 'mtime' | 'uid' | 'gid'>>

export interface Child {
  name: string
  facts: Facts
  /** Whether the server's list shows that an access list, attributes or further names hang on it. */
  hasMore?: boolean
}

/** "create" fails if the file exists. */
export type Opening = 'read' | 'create' | 'replace' | 'append'

/** A file that was looked at. */
export interface Found {
  path: string
  facts: Facts
}

export interface OpenFile {
  /** May return fewer bytes than requested; none at the end of the file. */
  read(position: number, length: number): Promise<Buffer>
  /** Each write must begin where the one before it ended. They take effect in order, even if not awaited in between. */
  write(position: number, bytes: Buffer): Promise<void>
  stat(): Promise<Facts>
  /** Of this file, whatever somebody has put in its place meanwhile. */
  change(changes: Changes): Promise<void>
  /** What was asked before is still done. */
  close(): Promise<void>
  /** Waits until what was written survives a power cut. Hosts are not asked for it. */
  flush?(): Promise<void>
}

/**
 * Change a whole folder where it is stored: nobody can lead this elsewhere by putting a link in place of a folder
 * meanwhile. They resolve to the number of entries, or to undefined if that is not possible there, and nothing was done.
 */
export interface FolderCommands {
  remove(path: string, signal: AbortSignal, onRemoved: (removed: number) => void): Promise<number | undefined>
  /** Of everything below the folder, except for links. What is not given stays as it is. */
  changeOwner(
    path: string,
    owner: { uid?: number | undefined; gid?: number | undefined },
    signal: AbortSignal,
  ): Promise<number | undefined>
}

/** The files of this computer or of a host. Errors have one of the SFTP kinds, or say that the connection is lost. */
export interface FileSystem {
  readonly home: string
  readonly paths: typeof posix
  /** The largest size of one read or write. */
  readonly chunkBytes: number
  /** Set if each read or write has a high fixed cost: smaller ones are not worth it, however slow the connection. */
  readonly leastChunkBytes?: number
  stat(path: string): Promise<Facts>
  lstat(path: string): Promise<Facts>
  /** Passes the entries on as they arrive. An error thrown by `take` ends the listing. Does not follow links. */
  list(path: string, take: (batch: Child[]) => void): Promise<void>
  realpath(path: string): Promise<string>
  readlink(path: string): Promise<string>
  symlink(targetPath: string, linkPath: string): Promise<void>
  /** Here and in `open`, the umask removes bits from the mode. */
  mkdir(path: string, mode?: number): Promise<void>
  open(path: string, opening: Opening, mode?: number): Promise<OpenFile>
  /**
   * Fails as "FILE_CHANGED" if it is no longer what was looked at: somebody has changed it, or put another file or a link
   * in its place. Writes into the existing content.
   */
  openFound(found: Found, access: 'read' | 'write'): Promise<OpenFile>
  rmdir(path: string): Promise<void>
  unlink(path: string): Promise<void>
  /** Fails if the new name exists. */
  rename(from: string, to: string): Promise<void>
  replace(from: string, to: string): Promise<void>
  change(path: string, changes: Changes): Promise<void>
  /** Does not follow a link, which somebody else may have put in place of what was found or made there. */
  changeItself(path: string, changes: Changes): Promise<void>
  /** Set where root's rights make it dangerous to look up the path of each entry anew. */
  readonly folders?: FolderCommands | undefined
  /**
   * Gives one file that was found the content of another, where both are stored. Returns false if that is not possible;
   * the file may then have a part of it.
   */
  overwrite(from: OpenFile, to: OpenFile): Promise<boolean>
  /**
   * Whether a new file, which has the owner, group and mode of an old one, lacks nothing that is seen to hang on the old
   * one: access lists, attributes, a label, other links or mounts.
   */
  isAlike(part: string, path: string): Promise<boolean>
  /** Of the first `size` bytes, in hex, computed where the file is stored. Undefined if that is not possible. */
  sha256(path: string, size: number, signal: AbortSignal): Promise<string | undefined>
}

const TYPE_BITS = 0o170000
const IDENTITY = ['uid', 'gid', 'size', 'mtime'] as const
const TYPES: Record<number, FsEntryType> = { 0o100000: 'file', 0o040000: 'dir', 0o120000: 'symlink' }

export function typeOf({ mode }: Facts): FsEntryType {
  return TYPES[mode & TYPE_BITS] ?? 'other'
}

/** Whether a file has the same owner, size and date, and nobody has changed it. */
export function isUnchanged(before: Facts, now: Facts): boolean {
  return typeOf(before) === typeOf(now) && IDENTITY.every((fact) => before[fact] === now[fact])
}

const MESSAGES = {
  SFTP_NO_SUCH_FILE: 'No such file or folder',
  SFTP_PERMISSION_DENIED: 'Permission denied',
  SFTP_NOT_EMPTY: 'The folder is not empty',
  SFTP_EXISTS: 'The name exists already',
  SFTP_FAILURE: 'The operation failed',
}

export type FileErrorKind = keyof typeof MESSAGES

/** `variant` names a cause that has a text of its own in the window, such as "ENOSPC". */
export function fileError(kind: FileErrorKind, path: string, message = MESSAGES[kind], variant?: string): RpcError {
  return new RpcError(kind, `${message}: ${shownName(path)}`, { path, variant })
}

export function changedError(path: string): RpcError {
  return new RpcError('FILE_CHANGED', `It has changed meanwhile: ${shownName(path)}`, { path })
}

/** The message without the path, which the place where it is shown adds. */
export function reasonOf({ message, details }: RpcError): string {
  const path = typeof details?.path === 'string' ? `: ${shownName(details.path)}` : ''
  return message.endsWith(path) ? message.slice(0, message.length - path.length) : message
}

export function hasKind(error: unknown, kind: FileErrorKind): boolean {
  return error instanceof RpcError && error.kind === kind
}
