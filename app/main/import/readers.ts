// Importers do not open files themselves. These readers do it for them, and read only what an import may see.
import { isUtf8 } from 'node:buffer'
import { readdir } from 'node:fs/promises'
import { dirname, isAbsolute, join, relative, resolve } from 'node:path'
import { errorWithText } from '#core-model/error-text'
import { checkImportSize, MAX_IMPORT_BYTES } from '#import/draft'
import type { ReadFile } from '#services/context'
import { expandHome, readChosenFile } from '../disk/read-chosen.ts'
import { globFiles } from './glob.ts'

export const IMPORT_TEXT_MAX_BYTES = 16 * 2 ** 20
const MAX_IMPORT_FOLDER_FILES = 10_000

export interface GuardOptions {
  home: string
  platform: string
  /** An absolute path. */
  importPath?: string
  /** Paths as the import names them. */
  allow?: string[]
}

export interface ImportGuard {
  readFile: ReadFile
  glob: (pattern: string) => Promise<string[]>
  /** Files that the import asked for, unread until the person allows them. */
  outside: Set<string>
  /** Never read: merely opening a network share sends its server the person's login. */
  refused: Set<string>
}

/** Whether it is the file that the person's `ssh` trusts. */
export const isOwnKnownHosts = (path: string, home: string): boolean =>
  resolve(expandHome(path, home)) === join(home, '.ssh', 'known_hosts')

export async function readText(path: string, platform: string): Promise<string> {
  if (isDeviceName(path, platform)) throw errorWithText('VALIDATION_device')
  return decodeText(await readChosenFile(path, IMPORT_TEXT_MAX_BYTES))
}

/** Windows writes its registry exports in UTF-16, and some of its programs write their files in Windows-1252. */
export function decodeText(bytes: Uint8Array): string {
  const isUtf16 = bytes[0] === 0xff && bytes[1] === 0xfe
  return new TextDecoder(isUtf16 ? 'utf-16le' : isUtf8(bytes) ? 'utf-8' : 'windows-1252').decode(bytes)
}

/** Reads files that an import refers to: those in the home folder or beside the import file, and the allowed ones. */
export function guardedImportReader({ home, platform, importPath, allow = [] }: GuardOptions): ImportGuard {
  const base = importPath === undefined ? home : dirname(importPath)
  const allowed = new Set(allow)
  const [outside, refused] = [new Set<string>(), new Set<string>()]
  const locate = (path: string) => {
    if (!/^\s*[/\\]{2}/.test(path) && !isDeviceName(path, platform)) return resolve(base, expandHome(path, home))
    refused.add(path)
    return undefined
  }
  // The importer turns a failure to read or list into a warning.
  return {
    outside,
    refused,
    async readFile(path) {
      if (platform !== 'win32' && /^[a-z]:[/\\]/i.test(path)) return readCopied(path, [base, home], platform)
      const file = locate(path)
      if (!file) return null
      const privateHalf = path.replace(/(?:-cert)?\.pub$/, '')
      const isBeside = allowed.has(privateHalf)
      if (isInside(home, file) || isInside(base, file) || allowed.has(path) || isBeside)
        return readText(file, platform).catch(() => null)
      if (!outside.has(privateHalf)) outside.add(path)
      return null
    },
    async glob(pattern) {
      const absolute = locate(pattern)
      return absolute ? globFiles(absolute).catch(() => []) : []
    },
  }
}

/**
 * A file that an import from Windows names, as it was copied here: beside the import file or into the home folder, with
 * all folders that held it, the innermost ones or none.
 */
async function readCopied(path: string, folders: string[], platform: string): Promise<string | null> {
  const names = path.split(/[/\\]/).slice(1)
  for (const start of names.keys())
    for (const folder of folders) {
      const file = join(folder, ...names.slice(start))
      const text = isInside(folder, file) ? await readText(file, platform).catch(() => null) : null
      if (text !== null) return text
    }
  return null
}

/** The contents of all .ini files in a folder, by relative path. Links are not followed. */
export async function readIniFolder(root: string, signal?: AbortSignal): Promise<Record<string, string>> {
  const files: Record<string, string> = {}
  let [count, length] = [0, 0]
  async function walk(folder: string[]): Promise<void> {
    for (const entry of await readdir(join(root, ...folder), { withFileTypes: true })) {
      signal?.throwIfAborted()
      const path = [...folder, entry.name]
      if (entry.isDirectory()) await walk(path)
      if (!entry.isFile() || !/\.ini$/i.test(entry.name)) continue
      if (++count > MAX_IMPORT_FOLDER_FILES)
        throw errorWithText('VALIDATION_importFolder', { max: MAX_IMPORT_FOLDER_FILES })
      const text = decodeText(await readChosenFile(join(root, ...path), IMPORT_TEXT_MAX_BYTES))
      files[path.join('/')] = text
      length += text.length
      if (length > MAX_IMPORT_BYTES) checkImportSize({ content: '', files })
    }
  }
  await walk([])
  return files
}

function isDeviceName(path: string, platform: string): boolean {
  const [stem = ''] = (path.split(/[/\\]/).at(-1) ?? '').split('.')
  return platform === 'win32' && /^(?:CON|PRN|AUX|NUL|(?:COM|LPT)[\d¹²³]|CONIN\$|CONOUT\$) *$/i.test(stem)
}

function isInside(folder: string, path: string): boolean {
  const way = relative(folder, path)
  return !way.startsWith('..') && !isAbsolute(way)
}
