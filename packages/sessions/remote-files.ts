import { errorKind } from './connect/errors.ts'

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

/** Undefined if the request fails because the file does not exist. */
export async function unlessMissing<Value>(request: Promise<Value>): Promise<Value | undefined> {
  try {
    return await request
  } catch (error) {
    if (errorKind(error) === 'SFTP_NO_SUCH_FILE') return undefined
    throw error
  }
}

function withoutEndSlashes(path: string): string {
  return path.replace(/(?<!\/)\/+$/, '')
}
