export const KNOCK_MAX_PORTS = 16
export const KNOCK_DELAY_DEFAULT_MS = 200
export const KNOCK_DELAY_MAX_MS = 10_000

export type KnockPort = { port: number; proto: 'tcp' | 'udp' }

const TOKEN_RE = /^(\d{1,5})(?:[:/](tcp|udp))?$/i

/** Returns the ports in the order in which they are knocked at. Null if the text is not a valid sequence. */
export function parseKnockSequence(text: string): KnockPort[] | null {
  const tokens = text.split(/[\s,]+/).filter((token) => token !== '')
  if (tokens.length < 1 || tokens.length > KNOCK_MAX_PORTS) return null
  const ports: KnockPort[] = []
  for (const token of tokens) {
    const match = TOKEN_RE.exec(token)
    const port = Number(match?.[1])
    if (!(port >= 1 && port <= 65535)) return null
    ports.push({ port, proto: match?.[2]?.toLowerCase() === 'udp' ? 'udp' : 'tcp' })
  }
  return ports
}

export function formatKnockSequence(ports: readonly KnockPort[]): string {
  return ports.map(({ port, proto }) => (proto === 'udp' ? `${port}:udp` : port)).join(' ')
}
