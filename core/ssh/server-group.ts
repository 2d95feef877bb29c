import { createPublicKey, diffieHellman, generateKeyPairSync } from 'node:crypto'
import { RpcError } from '#rpc/errors'

/** As in `ssh`. Others can break a smaller group, and the work grows with the third power of the size. */
const [LEAST_BITS, MOST_BITS] = [2048, 8192]
/** The object identifier of Diffie-Hellman keys. */
const DH_KEY = Buffer.from('06092a864886f70d010301', 'hex')
const [INTEGER, BIT_STRING, SEQUENCE] = [0x02, 0x03, 0x30]

/**
 * A Diffie-Hellman key exchange with numbers that the server has chosen. The class of Node.js for it first proves that
 * the prime is one, which keeps every session waiting for up to half a minute. Like `ssh`, this leaves that out: a server
 * with a weak group could as well publish what it is sent.
 */
export function serverGroup(prime: Buffer, generator: Buffer) {
  const bits = BigInt(`0x${prime.toString('hex')}`).toString(2).length
  if (bits < LEAST_BITS || bits > MOST_BITS)
    throw new RpcError('KEY_EXCHANGE_UNSAFE', `The server wants to exchange keys with a number of ${bits} bits`)
  const { privateKey, publicKey } = generateKeyPairSync('dh', {
    prime,
    generator: generator.readUIntBE(0, generator.length),
  })
  return {
    getPrime: () => prime,
    getGenerator: () => generator,
    generateKeys: () => numberOf(publicKey.export({ type: 'spki', format: 'der' })),
    /** Throws if the server's number would reveal the secret. */
    computeSecret(theirs: Buffer): Buffer {
      const group = element(SEQUENCE, element(INTEGER, prime), element(INTEGER, generator))
      const key = element(BIT_STRING, Buffer.of(0), element(INTEGER, theirs))
      const der = element(SEQUENCE, element(SEQUENCE, DH_KEY, group), key)
      return diffieHellman({ privateKey, publicKey: createPublicKey({ key: der, type: 'spki', format: 'der' }) })
    },
  }
}

/** The number in an exported public key. */
function numberOf(der: Buffer): Buffer {
  const [key] = split(der)
  const [, bitString] = split(key)
  const [content] = split(bitString)
  return split(content.subarray(1))[0]
}

/** The content of the first DER element, and what follows it. */
function split(der: Buffer): [content: Buffer, rest: Buffer] {
  const first = der.readUInt8(1)
  const start = first < 0x80 ? 2 : 2 + first - 0x80
  const end = start + (first < 0x80 ? first : der.readUIntBE(2, start - 2))
  return [der.subarray(start, end), der.subarray(end)]
}

function element(tag: number, ...parts: Buffer[]): Buffer {
  const content = Buffer.concat(parts)
  const head = Buffer.of(tag, 0x82, 0, 0)
  head.writeUInt16BE(content.length, 2)
  return Buffer.concat([head, content])
}
