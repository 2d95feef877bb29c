import { mkdir, readdir, realpath } from 'node:fs/promises'
import { basename, dirname, join } from 'node:path'
import { errorWithText } from '#core-model/error-text'
import type { VelmarchError } from '#core-model/errors'
import { pathsOf } from '../link/endpoint.js'
import { closeToOthers, entryAt, isOpenToOthers, isOwnedByOther } from './private-folder.ts'

export interface TokenFolderPlace {
  home: string
  platform: string
  env: Readonly<Record<string, string | undefined>>
  /** Folders that may contain files: those of other tokens, and the default one. */
  known: readonly string[]
}

/** Creates the folder if needed, and returns its real path. */
export async function prepareTokenFolder(path: string, where: TokenFolderPlace): Promise<string> {
  if (!pathsOf(where.platform).isAbsolute(path)) throw errorWithText('VALIDATION_tokenPath')
  const realHome = await realpath(where.home).catch(() => where.home)
  // Both the given path and its target are checked, because a link may lead to a forbidden folder.
  const refusal =
    forbiddenTokenFolder(path, where) ?? forbiddenTokenFolder(await realPathOf(path), { ...where, home: realHome })
  if (refusal) throw refusal

  const isNew = !(await entryAt(path))
  if (isNew) await mkdir(path, { recursive: true, mode: 0o700 })
  const entry = await entryAt(path)
  if (entry?.isSymbolicLink()) throw errorWithText('VALIDATION_tokenLink', { path })
  if (!entry?.isDirectory() || isOwnedByOther(entry)) throw errorWithText('VALIDATION_tokenOther', { path })

  const folder = await realpath(path)
  const isEmpty = isNew || (await readdir(folder)).length === 0
  if (isEmpty) await closeToOthers(path, entry)
  else if (!(await Promise.all(where.known.map(realPathOf))).includes(folder))
    throw errorWithText('VALIDATION_tokenFiles', { path })
  else if (isOpenToOthers(entry)) throw errorWithText('VALIDATION_tokenOpen', { path })
  return folder
}

/**
 * Returns the refusal of a forbidden folder: with the token, somebody could place files there that a program runs or
 * trusts.
 */
export function forbiddenTokenFolder(
  path: string,
  { home, platform, env }: Pick<TokenFolderPlace, 'home' | 'platform' | 'env'>,
): VelmarchError | undefined {
  const paths = pathsOf(platform)
  // macOS volumes are usually case-insensitive too.
  const normal = (place: string) => {
    const resolved = paths.resolve(place)
    return platform === 'win32' || platform === 'darwin' ? resolved.toLowerCase() : resolved
  }
  const below = (folder: string, inner: string) => {
    const relative = paths.relative(normal(folder), normal(inner))
    const isOutside = relative === '..' || relative.startsWith(`..${paths.sep}`) || paths.isAbsolute(relative)
    return isOutside ? undefined : relative
  }
  if (below(path, home) !== undefined) return errorWithText('VALIDATION_tokenHome')
  const named = platform === 'win32' ? ['APPDATA', 'LOCALAPPDATA'] : ['XDG_CONFIG_HOME', 'XDG_DATA_HOME']
  const own = platform === 'win32' ? ['AppData'] : ['.config', '.local', '.ssh', '.gnupg', 'Library', 'bin']
  const places = [
    ...own.map((name) => paths.join(home, name)),
    ...named.flatMap((name) => (env[name] && paths.isAbsolute(env[name]) ? [env[name]] : [])),
  ]
  const place = places.find((folder) => below(folder, path) !== undefined)
  if (place) return errorWithText('VALIDATION_tokenPrograms', { place })
  const isHidden = below(home, path)
    ?.split(paths.sep)
    .some((part) => part.startsWith('.'))
  return isHidden ? errorWithText('VALIDATION_tokenHidden') : undefined
}

/** The real path, even if its last components do not exist yet. */
async function realPathOf(path: string): Promise<string> {
  const parent = dirname(path)
  return realpath(path).catch(async () => (parent === path ? path : join(await realPathOf(parent), basename(path))))
}
