const MIB = 1024 * 1024

/** How much of a file is read to determine its type. */
export const PREVIEW_SNIFF_BYTES = 4096
const PREVIEW_MAX_BYTES = { image: 32 * MIB, text: MIB, audio: 512 * MIB, video: 2048 * MIB }
const PREVIEW_SVG_MAX_BYTES = 2 * MIB

type PreviewKind = keyof typeof PREVIEW_MAX_BYTES

export type PreviewVerdict =
  | { ok: true; kind: PreviewKind; mime: string }
  | { ok: false; reason: 'empty' | 'mismatch' | 'unsupported' }
  | { ok: false; reason: 'tooLarge'; maxBytes: number }

interface MediaType {
  kind: PreviewKind
  mime: string
  container: Container
}

/** The extensions that can be displayed other than as text. */
const PREVIEW_MEDIA: ReadonlyMap<string, MediaType> = new Map([
  ['png', { kind: 'image', mime: 'image/png', container: 'png' }],
  ['jpg', { kind: 'image', mime: 'image/jpeg', container: 'jpeg' }],
  ['jpeg', { kind: 'image', mime: 'image/jpeg', container: 'jpeg' }],
  ['gif', { kind: 'image', mime: 'image/gif', container: 'gif' }],
  ['webp', { kind: 'image', mime: 'image/webp', container: 'webp' }],
  ['svg', { kind: 'image', mime: 'image/svg+xml', container: 'svg' }],
  ['wav', { kind: 'audio', mime: 'audio/wav', container: 'wav' }],
  ['mp3', { kind: 'audio', mime: 'audio/mpeg', container: 'mp3' }],
  ['ogg', { kind: 'audio', mime: 'audio/ogg', container: 'ogg' }],
  ['oga', { kind: 'audio', mime: 'audio/ogg', container: 'ogg' }],
  ['opus', { kind: 'audio', mime: 'audio/ogg', container: 'ogg' }],
  ['flac', { kind: 'audio', mime: 'audio/flac', container: 'flac' }],
  ['aac', { kind: 'audio', mime: 'audio/aac', container: 'aac' }],
  ['m4a', { kind: 'audio', mime: 'audio/mp4', container: 'isobmff' }],
  ['mp4', { kind: 'video', mime: 'video/mp4', container: 'isobmff' }],
  ['m4v', { kind: 'video', mime: 'video/mp4', container: 'isobmff' }],
  ['mov', { kind: 'video', mime: 'video/mp4', container: 'isobmff' }],
  ['webm', { kind: 'video', mime: 'video/webm', container: 'matroska' }],
  ['ogv', { kind: 'video', mime: 'video/ogg', container: 'ogg' }],
])

/** Whether and how a file can be displayed. `head` is its beginning, `size` the size of the whole file. */
export function previewVerdict(name: string, head: Uint8Array, size: number): PreviewVerdict {
  if (size <= 0) return { ok: false, reason: 'empty' }
  const isPartial = head.length < size
  const media = PREVIEW_MEDIA.get(previewExtension(name))
  const container = sniff(head, isPartial)
  if (media && media.container !== container) return { ok: false, reason: 'mismatch' }
  if (!media && ((container && container !== 'svg') || decodeText(head, isPartial) === null))
    return { ok: false, reason: 'unsupported' }
  const { kind, mime } = media ?? { kind: 'text', mime: 'text/plain; charset=utf-8' }
  const maxBytes = media?.container === 'svg' ? PREVIEW_SVG_MAX_BYTES : PREVIEW_MAX_BYTES[kind]
  return size > maxBytes ? { ok: false, reason: 'tooLarge', maxBytes } : { ok: true, kind, mime }
}

/** Decodes a whole file as text. Null if it is not valid UTF-8, or has control characters that do not occur in text. */
export function previewText(data: Uint8Array): string | null {
  return decodeText(data, false)
}

/** In lower case and without the dot. A leading dot does not start an extension. */
export function previewExtension(name: string): string {
  return /[^/\\]\.([^./\\]*)$/.exec(name)?.[1]?.toLowerCase() ?? ''
}

export const isPreviewMedia = (name: string): boolean => PREVIEW_MEDIA.has(previewExtension(name))

export interface ByteRange {
  start: number
  /** Inclusive. */
  end: number
  partial: boolean
}

/** The range that a Range header requests. Null if it cannot be served. */
export function parseByteRange(header: string | null | undefined, size: number): ByteRange | null {
  if (header === null || header === undefined) return size > 0 ? { start: 0, end: size - 1, partial: false } : null
  const [, first = '', last = ''] = /^bytes=(\d*)-(\d*)$/.exec(header.trim()) ?? []
  if (first === '' && Number(last) === 0) return null
  const start = first === '' ? Math.max(0, size - Number(last)) : Number(first)
  const end = first === '' || last === '' ? size - 1 : Math.min(Number(last), size - 1)
  return start <= end ? { start, end, partial: true } : null
}

type Container = (typeof SIGNATURES)[number][0] | 'svg'

/** The first bytes of each file type, decoded as Latin-1. */
const SIGNATURES = [
  ['png', /^\x89PNG\r\n\x1a\n/],
  ['jpeg', /^\xff\xd8\xff/],
  ['gif', /^GIF8[79]a/],
  ['webp', /^RIFF.{4}WEBP/s],
  ['wav', /^RIFF.{4}WAVE/s],
  ['ogg', /^OggS/],
  ['flac', /^fLaC/],
  ['isobmff', /^.{4}ftyp/s],
  ['matroska', /^\x1aE\xdf\xa3/],
  ['mp3', /^ID3/],
  // Audio frames without a file header: ADTS, then MPEG audio of any valid layer.
  ['aac', /^\xff[\xf0\xf1\xf8\xf9]/],
  ['mp3', /^\xff[\xe2-\xe7\xea-\xef\xf2-\xf7\xfa-\xff]/],
] as const

function sniff(head: Uint8Array, isPartial: boolean): Container | null {
  const start = String.fromCharCode(...head.subarray(0, 12))
  const found = SIGNATURES.find(([, signature]) => signature.test(start))
  return found?.[0] ?? (isSvg(head, isPartial) ? 'svg' : null)
}

function isSvg(head: Uint8Array, isPartial: boolean): boolean {
  let rest = decodeText(head, isPartial) ?? ''
  // One at a time, because a single expression for all of them could take exponential time.
  for (let before = ''; before !== rest;) {
    before = rest
    rest = rest.replace(/^\s*(?:<\?.*?\?>|<!--.*?-->|<!doctype\s.*?>)/is, '')
  }
  return /^\s*<svg[\s>/]/i.test(rest)
}

/** In a part of a file, the last character may be incomplete. */
function decodeText(bytes: Uint8Array, isPartial: boolean): string | null {
  try {
    const text = new TextDecoder('utf-8', { fatal: true }).decode(bytes, { stream: isPartial })
    return /[\u0000-\u0008\u000b\u000e-\u001a\u001c-\u001f]/.test(text) ? null : text
  } catch {
    // Invalid UTF-8 is an expected result here.
    return null
  }
}
