// Paths on a host are separated by "/", whatever this computer uses, and never normalized: ".." may follow a link.

export function joinPath(folder: string, name: string): string {
  return `${withoutEndSlashes(folder)}/${name}`
}

export function parentOf(path: string): string {
  return withoutEndSlashes(path).split('/').slice(0, -1).join('/') || '/'
}

export function baseNameOf(path: string): string {
  return withoutEndSlashes(path).split('/').at(-1)!
}

function withoutEndSlashes(path: string): string {
  return path.replace(/(?<!\/)\/+$/, '')
}
