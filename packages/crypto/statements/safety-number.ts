import { fromHex } from '#core-model/bytes'

/** The thirty digits that two people compare to verify each other's keys. */
export function safetyNumber(fingerprint: string): string {
  const bytes = fromHex(fingerprint)
  if (bytes.length < 30) throw new RangeError('fingerprint must be at least 30 bytes')
  return Array.from({ length: 6 }, (_, group) => {
    const number = bytes.subarray(group * 5, group * 5 + 5).reduce((sum, byte) => sum * 256 + byte, 0)
    return String(number % 100_000).padStart(5, '0')
  }).join(' ')
}
