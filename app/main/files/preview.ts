/*
 * Decides whether a file can be previewed and serves its content to the window that asked. `open`
 * checks the type, reads the first bytes for a verdict, and then either returns text directly or
 * registers the file under a random id that becomes its address. `handle` answers requests for
 * such addresses and streams the body in chunks through the core. The map of served files is the
 * shared state: removing an entry ends the address and also stops a body that is still being read.
 */
import { randomBytes } from 'node:crypto'
import type { PreviewInfo } from '#contract/ipc/views/files'
import {
  type ByteRange,
  parseByteRange,
  PREVIEW_SNIFF_BYTES,
  previewText,
  previewVerdict,
} from '#core-model/files/preview'
import { decodeBase64 } from '#rpc/base64'
import type { FsTarget } from '#rpc/types'
import type { SchemeAnswer, SchemeRequest } from '../../desktop/desktop-shell.ts'
import type { CorePorts } from './copying.ts'

export const PREVIEW_SCHEME = 'velmarch-preview'

/**
 * The id is the whole path of an address, so `handle` gets it back by cutting the leading slash.
 */
const ADDRESS = `${PREVIEW_SCHEME}://f/`
const CHUNK_BYTES = 256 * 1024
/**
 * Sent with refusals too. The browser must keep to the given type and store nothing, and a
 * document opened from an address can neither load anything nor run scripts.
 */
const HEADERS = {
  'X-Content-Type-Options': 'nosniff',
  'Cache-Control': 'no-store',
  'Content-Security-Policy': "default-src 'none'; sandbox",
}

interface Served {
  owner: number
  target: FsTarget
  path: string
  /**
   * As found by `open`. Ranges and lengths are counted from it, even if the file changes later.
   */
  size: number
  mime: string
}

/**
 * Shows a file without a copy on the disk: text in the answer, images, audio and video through an address of their own.
 */
export class FilePreview {
  readonly #ports: Pick<CorePorts, 'core'>
  readonly #served = new Map<string, Served>()

  constructor(ports: Pick<CorePorts, 'core'>) {
    this.#ports = ports
  }

  async open(target: FsTarget, path: string, owner: number): Promise<PreviewInfo> {
    const core = await this.#ports.core()
    const read = (maxBytes: number) => core.request('fs.readFile', { target, path, maxBytes })
    const { type, size, mtime } = (await core.request('fs.stat', { target, path, follow: true })).entry
    // "/tmp/" gives "tmp"; a path of nothing but separators stands for itself.
    const name = path.split(/[/\\]/).findLast((part) => part !== '') ?? path
    const file = { previewId: randomBytes(16).toString('hex'), name, size, mtime }
    const unsupported = { ...file, kind: 'none', reason: 'unsupported' } as const
    if (type !== 'file') return unsupported

    const head = size > 0 ? decodeBase64((await read(PREVIEW_SNIFF_BYTES)).data) : new Uint8Array()
    const verdict = previewVerdict(name, head, size)
    if (!verdict.ok) {
      const { ok: _, ...refusal } = verdict
      return { ...file, kind: 'none', ...refusal }
    }
    const { kind, mime } = verdict
    if (kind === 'text') {
      // Asks for one byte more than the file had. If the answer is still truncated, the file has
      // grown since, and no partial text is shown.
      const { data, truncated } = await read(size + 1)
      const text = truncated ? null : previewText(decodeBase64(data))
      return text === null ? unsupported : { ...file, kind, mime, text }
    }
    this.#served.set(file.previewId, { owner, target, path, size, mime })
    return { ...file, kind, mime, url: ADDRESS + file.previewId }
  }

  close(previewId: string): void {
    this.#served.delete(previewId)
  }

  closeSftp(sftpId: string): void {
    this.#closeWhere(({ target }) => target.kind === 'sftp' && target.sftpId === sftpId)
  }

  closeOwner(pageId: number): void {
    this.#closeWhere(({ owner }) => owner === pageId)
  }

  dispose(): void {
    this.#served.clear()
  }

  /**
   * HEAD gets the same status and headers as GET, without a body. An unknown id and the id of
   * another page get the same 404, so a page cannot tell them apart.
   */
  handle({ url, method, headers: asked, pageId }: SchemeRequest): SchemeAnswer {
    if (method !== 'GET' && method !== 'HEAD') return { status: 405, headers: HEADERS }
    if (!URL.canParse(url)) return { status: 400, headers: HEADERS }
    const token = url.startsWith(ADDRESS) ? new URL(url).pathname.slice(1) : ''
    const served = this.#served.get(token)
    if (!served || served.owner !== pageId) return { status: 404, headers: HEADERS }

    const { size, mime } = served
    const headers = { ...HEADERS, 'Content-Type': mime, 'Accept-Ranges': 'bytes' }
    const range = parseByteRange(asked['range'], size)
    // Names the real size, so that the client can ask again with a range that fits.
    if (!range) return { status: 416, headers: { ...headers, 'Content-Range': `bytes */${size}` } }
    const { start, end, partial } = range
    return {
      status: partial ? 206 : 200,
      headers: {
        ...headers,
        ...(partial && { 'Content-Range': `bytes ${start}-${end}/${size}` }),
        'Content-Length': String(end - start + 1),
      },
      ...(method === 'GET' && { body: this.#read(token, served, range) }),
    }
  }

  /**
   * `end` is inclusive. A whole file of 700,000 bytes is read as 262,144, 262,144 and 175,712
   * bytes if each read is filled; a shorter read only moves the offset less.
   */
  async *#read(token: string, { target, path }: Served, { start, end }: ByteRange): AsyncIterable<Uint8Array> {
    for (let offset = start; offset <= end;) {
      // Checked before each chunk, because closing a preview does nothing but remove its entry.
      if (!this.#served.has(token)) throw new Error('preview closed')
      // Fetched for each chunk and not held, since the core may have been replaced after a crash.
      const core = await this.#ports.core()
      const maxBytes = Math.min(CHUNK_BYTES, end + 1 - offset)
      const bytes = decodeBase64((await core.request('fs.readFile', { target, path, offset, maxBytes })).data)
      // The offset would never advance on empty reads, and the loop would not end. The promised
      // Content-Length can no longer be met either.
      if (bytes.length === 0) throw new Error('file is shorter than expected')
      offset += bytes.length
      yield bytes
    }
  }

  #closeWhere(matches: (served: Served) => boolean): void {
    for (const [token, served] of this.#served) if (matches(served)) this.#served.delete(token)
  }
}
