import { hasUnsafeChars } from '../text/unsafe-text.ts'

const IPV4_RE = /^(?:(?:25[0-5]|2[0-4]\d|1\d\d|[1-9]?\d)(?:\.(?!$)|$)){4}$/
const LABEL_RE = /^(?!-)[A-Za-z0-9_-]{1,63}(?<!-)$/
/** Invisible characters, which make a name look like another one. */
const INVISIBLE_RE = /[\u200b\u200e\u200f\u2060]/

/** Longer than any name that encodes to 253 characters. Needed because encoding takes quadratic time. */
const MAX_UNENCODED = 2048

export function isValidHostAddress(value: unknown): value is string {
  if (typeof value !== 'string' || value === '' || /\s/.test(value)) return false
  const address = normalizeHostAddress(value)
  if (address === '') return false
  if (address !== value) return isValidIPv6(address)
  if (isValidIPv4(address)) return true
  return address.includes(':') ? isValidIPv6(address) : isValidHostname(address)
}

/** Removes surrounding spaces, and the brackets of an IPv6 address. */
export function normalizeHostAddress(value: string): string {
  const trimmed = value.trim()
  return trimmed.startsWith('[') && trimmed.endsWith(']') ? trimmed.slice(1, -1) : trimmed
}

/** Adds the brackets that an IPv6 address needs before a port or in a URL. */
export function bracketAddress(address: string): string {
  const bare = normalizeHostAddress(address)
  return bare.includes(':') ? `[${bare}]` : bare
}

export function isValidIPv4(value: string): boolean {
  return IPV4_RE.test(value)
}

export function isValidIPv6(value: string): boolean {
  if (!value.includes(':')) return false
  const at = value.indexOf('%')
  const address = at < 0 ? value : value.slice(0, at)
  if (at >= 0 && !/^[A-Za-z0-9_.-]+$/.test(value.slice(at + 1))) return false
  return /^[0-9A-Fa-f:.]+$/.test(address) && URL.canParse(`http://[${address}]/`)
}

/** The bytes of an IPv4 address, or of an IPv6 address without a zone. */
export function addressBytes(address: string): number[] {
  if (!address.includes(':')) return address.split('.').map(Number)
  // The URL parser converts any IPv6 address to its shortest form, without an embedded IPv4 address.
  const [head, tail] = new URL(`http://[${address}]`).hostname.slice(1, -1).split('::')
  const start = hexGroups(head)
  const end = hexGroups(tail)
  const gap = Array<number>(8 - start.length - end.length).fill(0)
  return [...start, ...gap, ...end].flatMap((group) => [group >> 8, group & 0xff])
}

function hexGroups(text = ''): number[] {
  return text === '' ? [] : text.split(':').map((group) => parseInt(group, 16))
}

function isValidHostname(value: string): boolean {
  if (value.length > MAX_UNENCODED || hasUnsafeChars(value) || INVISIBLE_RE.test(value)) return false
  const ascii = (/^[\0-\x7f]*$/.test(value) ? value : toAsciiHostname(value)).replace(/\.$/, '')
  if (ascii.length < 1 || ascii.length > 253) return false
  const labels = ascii.split('.')
  return labels.every((label) => LABEL_RE.test(label)) && !labels.every((label) => /^\d+$/.test(label))
}

function toAsciiHostname(host: string): string {
  return host
    .normalize('NFC')
    .toLowerCase()
    .split('.')
    .map((label) => (/^[\0-\x7f]*$/.test(label) ? label : `xn--${encodeLabel(label)}`))
    .join('.')
}

const BASE = 36
const TMIN = 1
const TMAX = 26
const SKEW = 38
const DAMP = 700

/** Encodes a label with Punycode (RFC 3492). */
export function encodeLabel(label: string): string {
  const points = Array.from(label, (character) => character.codePointAt(0)!)
  const basic = points.filter((point) => point < 128)
  let output = String.fromCodePoint(...basic) + (basic.length > 0 ? '-' : '')
  let next = 128
  let delta = 0
  let bias = 72
  let handled = basic.length
  while (handled < points.length) {
    const smallest = Math.min(...points.filter((point) => point >= next))
    delta += (smallest - next) * (handled + 1)
    next = smallest
    for (const point of points) {
      if (point < next) delta++
      if (point !== next) continue
      let rest = delta
      for (let k = BASE; ; k += BASE) {
        const threshold = Math.min(Math.max(k - bias, TMIN), TMAX)
        if (rest < threshold) break
        output += digit(threshold + ((rest - threshold) % (BASE - threshold)))
        rest = Math.floor((rest - threshold) / (BASE - threshold))
      }
      output += digit(rest)
      bias = adapt(delta, handled + 1, handled === basic.length)
      delta = 0
      handled++
    }
    delta++
    next++
  }
  return output
}

const digit = (value: number): string => 'abcdefghijklmnopqrstuvwxyz0123456789'[value]!

function adapt(delta: number, points: number, isFirst: boolean): number {
  let rest = Math.floor(delta / (isFirst ? DAMP : 2))
  rest += Math.floor(rest / points)
  let k = 0
  while (rest > ((BASE - TMIN) * TMAX) / 2) {
    rest = Math.floor(rest / (BASE - TMIN))
    k += BASE
  }
  return k + Math.floor(((BASE - TMIN + 1) * rest) / (rest + SKEW))
}
