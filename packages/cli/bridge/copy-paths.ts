import { realpath } from 'node:fs/promises'
import { isAbsolute, join, relative, sep } from 'node:path'
import { RESERVED_FILE_NAME } from '#core-model/files/names'
import { CliHandlerError } from '../errors.ts'
import { entryAt, isOpenToOthers, isOwnedByOther } from './private-folder.ts'

// A token can copy files only into and out of one folder. Everything is checked again for each copy, and links are
// never followed, because the folder may have changed since the token was created.

const HIDDEN = 'Files and folders whose names start with a dot cannot be copied'

/** Checks the path that a download is to be written to. */
export async function checkDownloadTarget(
  root: string,
  dir: string,
  fileName: string,
  platform: string = process.platform,
): Promise<string> {
  await checkFolder(root)
  const parts = partsBelow(root, dir, 'destination folder')
  if (fileName === '' || /[/\\]/.test(fileName)) forbid('The file name cannot be empty or contain a slash')
  if (fileName.startsWith('.')) forbid(HIDDEN)
  if (fileName !== fileName.trim()) forbid('The file name cannot start or end with a space')
  if (platform === 'win32' && namesMoreThanAFile(fileName)) forbid('Windows does not allow this file name')
  await walk(root, parts)
  const target = join(dir, fileName)
  const entry = await entryAt(target)
  if (entry?.isSymbolicLink()) forbid(`${target} is a symbolic link, which cannot be written to`)
  if (entry && !entry.isFile()) forbid(`${target} already exists and is not a file`)
  return target
}

/** Returns the local file if an upload may read it. */
export async function checkUploadSource(root: string, file: string): Promise<string> {
  await checkFolder(root)
  const parts = partsBelow(root, file, 'file')
  if (parts.length === 0) forbid(`${file} is a folder: only files can be copied`)
  await walk(root, parts.slice(0, -1))
  const entry = await entryAt(file)
  if (!entry) forbid(`${file} does not exist`)
  if (entry.isSymbolicLink()) forbid(`${file} is a symbolic link, which cannot be copied`)
  if (!entry.isFile()) forbid(`${file} is not a file`)
  if (entry.nlink > 1) forbid(`${file} has more than one hard link: copy the file into the token's folder instead`)
  return file
}

async function checkFolder(root: string): Promise<void> {
  const entry = await entryAt(root)
  if (!entry) forbid(`The token's folder ${root} no longer exists: create it again, or create a new token`)
  if (!entry.isDirectory()) forbid(`The token's folder ${root} is no longer a folder (it is a link or a file)`)
  if (isOwnedByOther(entry)) forbid(`The token's folder ${root} is owned by another user`)
  if (isOpenToOthers(entry)) forbid(`The token's folder ${root} no longer has mode 0700, so others can reach it`)
  if ((await realpath(root)) !== root) forbid(`The token's folder ${root} is now behind a symbolic link`)
}

/** The path's components below the token's folder. */
function partsBelow(root: string, path: string, what: string): string[] {
  if (!isAbsolute(path)) forbid(`The ${what} must be an absolute path in the token's folder`)
  if (path.split(/[/\\]/).some((part) => part === '.' || part === '..')) forbid(`The ${what} cannot contain . or ..`)
  const inner = relative(root, path)
  if (inner === '..' || inner.startsWith(`..${sep}`) || isAbsolute(inner))
    forbid(`The ${what} is outside the token's folder ${root}`)
  const parts = inner === '' ? [] : inner.split(sep)
  if (parts.some((part) => part.startsWith('.'))) forbid(HIDDEN)
  return parts
}

async function walk(root: string, parts: readonly string[]): Promise<void> {
  let path = root
  for (const part of parts) {
    path = join(path, part)
    const entry = await entryAt(path)
    if (!entry) forbid(`${path} does not exist: create the folder first`)
    if (entry.isSymbolicLink()) forbid(`${path} is a symbolic link, which is not followed`)
    if (!entry.isDirectory()) forbid(`${path} is not a folder`)
  }
}

/**
 * On Windows a colon names an alternate data stream of a file, and a device name swallows everything that is written to
 * it.
 */
function namesMoreThanAFile(name: string): boolean {
  return name.includes(':') || RESERVED_FILE_NAME.test(name)
}

function forbid(message: string): never {
  throw new CliHandlerError('FORBIDDEN', message)
}
