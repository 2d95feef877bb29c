/*
 * Makes functions that turn the URL of a page's request into a status, a content type and a body
 * held whole in memory, read from a folder or fetched from a development server. The URL's own
 * host is ignored.
 */
import { readFile } from 'node:fs/promises'
import { extname, join, resolve, sep } from 'node:path'

export interface Answer {
  status: number
  headers: Record<string, string>
  body: Uint8Array
}

const TYPES: Record<string, string> = {
  '.css': 'text/css; charset=utf-8',
  '.gif': 'image/gif',
  '.html': 'text/html; charset=utf-8',
  '.ico': 'image/x-icon',
  '.jpg': 'image/jpeg',
  '.js': 'text/javascript; charset=utf-8',
  '.json': 'application/json',
  '.map': 'application/json',
  '.png': 'image/png',
  '.svg': 'image/svg+xml',
  '.ttf': 'font/ttf',
  '.wasm': 'application/wasm',
  '.webp': 'image/webp',
  '.woff2': 'font/woff2',
}
const NOTHING = new Uint8Array()

/** Answers the requests of pages from a folder. */
export function fileAnswers(root: string, entry: string): (url: URL) => Promise<Answer> {
  const folder = resolve(root)
  return async ({ pathname }) => {
    const file = join(folder, pathname === '/' ? entry : decodeURIComponent(pathname))
    const headers = { 'Content-Type': TYPES[extname(file)] ?? 'application/octet-stream' }
    // `join` has resolved ".." by now: with the folder "/app", the path "/..%2fx" becomes "/x" and
    // gets 404. The separator matters, since "/app-old/x" also starts with "/app".
    if (!file.startsWith(folder + sep)) return { status: 404, headers, body: NOTHING }
    try {
      return { status: 200, headers, body: await readFile(file) }
    } catch {
      // Whatever stops the reading counts as not found, even a path that names a folder.
      return { status: 404, headers, body: NOTHING }
    }
  }
}

/** Answers the requests of pages from a development server. */
export function serverAnswers(server: string): (url: URL) => Promise<Answer> {
  return async ({ pathname, search }) => {
    const response = await fetch(new URL(pathname + search, server))
    const headers = { 'Content-Type': response.headers.get('content-type') ?? 'application/octet-stream' }
    return { status: response.status, headers, body: new Uint8Array(await response.arrayBuffer()) }
  }
}
