import { mkdir, readdir, realpath } from 'node:fs/promises'
import { basename, dirname, join } from 'node:path'
import { CliUsageError } from '../errors.ts'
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
  if (!pathsOf(where.platform).isAbsolute(path)) throw new CliUsageError("The token's folder must be an absolute path")
  const realHome = await realpath(where.home).catch(() => where.home)
  // Both the given path and its target are checked, because a link may lead to a forbidden folder.
  const why =
    forbiddenTokenFolder(path, where) ?? forbiddenTokenFolder(await realPathOf(path), { ...where, home: realHome })
  if (why)
    throw new CliUsageError(
      `A token's folder cannot be ${why}: choose a new or empty folder, such as Downloads/Velmarch`,
    )

  const isNew = !(await entryAt(path))
  if (isNew) await mkdir(path, { recursive: true, mode: 0o700 })
  const entry = await entryAt(path)
  if (entry?.isSymbolicLink()) throw new CliUsageError(`${path} is a symbolic link: choose the folder itself`)
  if (!entry?.isDirectory()) throw new CliUsageError(`${path} is not a folder`)
  if (isOwnedByOther(entry)) throw new CliUsageError(`${path} is owned by another user`)

  const folder = await realpath(path)
  const isEmpty = isNew || (await readdir(folder)).length === 0
  if (isEmpty) await closeToOthers(path, entry)
  else if (!(await Promise.all(where.known.map(realPathOf))).includes(folder))
    throw new CliUsageError(`${path} has files in it: choose a new or empty folder`)
  else if (isOpenToOthers(entry)) throw new CliUsageError(`${path} is not 0700 any more: others can reach it`)
  return folder
}

/**
 * Returns why a folder is forbidden: with the token, somebody could place files there that a program runs or trusts.
 */
export function forbiddenTokenFolder(
  path: string,
  { home, platform, env }: Pick<TokenFolderPlace, 'home' | 'platform' | 'env'>,
): string | undefined {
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
  if (below(path, home) !== undefined) return 'the home folder or a folder above it'
  const named = platform === 'win32' ? ['APPDATA', 'LOCALAPPDATA'] : ['XDG_CONFIG_HOME', 'XDG_DATA_HOME']
  const own = platform === 'win32' ? ['AppData'] : ['.config', '.local', '.ssh', '.gnupg', 'Library', 'bin']
  const places = [
    ...own.map((name) => paths.join(home, name)),
    ...named.flatMap((name) => (env[name] && paths.isAbsolute(env[name]) ? [env[name]] : [])),
  ]
  const place = places.find((folder) => below(folder, path) !== undefined)
  if (place) return `${place} or a folder in it (programs read what is there)`
  const isHidden = below(home, path)
    ?.split(paths.sep)
    .some((part) => part.startsWith('.'))
  return isHidden ? 'a hidden folder in the home folder' : undefined
}

/** The real path, even if its last components do not exist yet. */
async function realPathOf(path: string): Promise<string> {
  const parent = dirname(path)
  return realpath(path).catch(async () => (parent === path ? path : join(await realPathOf(parent), basename(path))))
}
