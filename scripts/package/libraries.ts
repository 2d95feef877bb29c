import { cpSync, existsSync, readFileSync } from 'node:fs'
import { basename, join, relative, sep } from 'node:path'

/** Files that are not needed at runtime. */
const NOT_RUN =
  /^(?:.*\.(?:ts|map|md|flow|o|a|gyp|gypi|tgz|c|cc|cpp|h)|test|tests|__tests__|examples?|docs?|\.github|\.npmignore)$/i
const PREBUILDS = 'prebuilds'

/** Copies libraries with all their dependencies: only files that are needed at runtime, and only for this platform. */
export function copyLibraries(names: Iterable<string>, from: string, to: string): void {
  const copied = new Set<string>()
  const copyOne = (name: string): void => {
    const folder = join(from, name)
    if (copied.has(name) || !existsSync(folder)) return
    copied.add(name)
    cpSync(folder, join(to, name), {
      recursive: true,
      dereference: true,
      filter: (path) => isRun(relative(folder, path)),
    })
    const { dependencies = {}, optionalDependencies = {} } = manifestOf(folder)
    // The native packages for this platform. Other optional dependencies need a compiler.
    const natives = Object.keys(optionalDependencies).filter((needed) => manifestOf(join(from, needed)).os)
    for (const needed of [...Object.keys(dependencies), ...natives]) copyOne(needed)
  }
  for (const name of names) copyOne(name)
}

interface Manifest {
  dependencies?: Record<string, string>
  optionalDependencies?: Record<string, string>
  os?: string[]
}

function manifestOf(folder: string): Manifest {
  const file = join(folder, 'package.json')
  return existsSync(file) ? JSON.parse(readFileSync(file, 'utf8')) : {}
}

function isRun(path: string): boolean {
  const [first, platform] = path.split(sep)
  if (first === PREBUILDS && platform)
    return platform.startsWith(`${process.platform}-${process.arch}`) && !path.includes('musl')
  return !NOT_RUN.test(basename(path))
}
