import { dirname, join } from 'node:path'

export interface ConfigFile {
  path: string
  text: string
}

export function hasGlobChars(path: string): boolean {
  return /[*?[]/.test(path)
}

/** The folder in which the first wildcard applies, or the path itself if it has none. */
export function globRoot(path: string): string {
  return hasGlobChars(path) ? dirname(path.slice(0, path.search(/[*?[]/) + 1)) : path
}

/** Does not resolve "~", which the reader of the file does. */
export function resolveIncludePath(path: string, baseFile: string): string {
  return /^(?:[~/]|[A-Za-z]:[/\\])/.test(path) ? path : join(dirname(baseFile), path)
}

/** Wildcards do not match folder separators. */
export function matchesPathGlob(glob: string, path: string): boolean {
  const [globs, names] = [glob.split(/[/\\]/), path.split(/[/\\]/)]
  return globs.length === names.length && globs.every((part, at) => matchesNameGlob(part, names[at] ?? ''))
}

/** Matches like glob(3), which ssh uses. A regular expression made from an untrusted glob could take minutes. */
export function matchesNameGlob(glob: string, name: string): boolean {
  // Otherwise "conf.d/*" would include the swap file of an editor.
  if (name.startsWith('.') && !glob.startsWith('.')) return false
  // The lengths of the prefixes of the name that the glob has matched so far, ascending.
  let ends = [0]
  for (const [token] of glob.matchAll(/\*+|\[[^\]]*\]?|./gs)) {
    const [shortest] = ends
    if (shortest === undefined) return false
    ends = token.startsWith('*')
      ? Array.from({ length: name.length - shortest + 1 }, (_, more) => shortest + more)
      : ends.filter((end) => end < name.length && accepts(token, name.charAt(end))).map((end) => end + 1)
  }
  return ends.includes(name.length)
}

function accepts(token: string, character: string): boolean {
  if (!token.startsWith('[')) return token === '?' || token === character
  const [, negation, members = ''] = /^\[(!?)([^\]]*)/.exec(token) ?? []
  const ranges = members.matchAll(/(.)(?:-(.))?/gs)
  return ranges.some(([, from = '', to = from]) => from <= character && character <= to) !== Boolean(negation)
}
