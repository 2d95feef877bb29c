import { RpcError } from '#rpc/errors'
import type { AlgorithmPrefs } from '#rpc/types'
import { ALGORITHMS } from './ssh2.ts'

type Kind = keyof typeof ALGORITHMS

/** Offered by the library by default, but no longer safe. */
const OUTDATED = /^(?:ssh-rsa|hmac-sha1.*)$/
const POST_QUANTUM = /^mlkem/

/** The algorithms to offer, best first. Unknown names in the preferences are left out. */
export function algorithmsOf(prefs: AlgorithmPrefs = {}): Record<Kind, string[]> {
  const { legacy = false, pqc = true, knownKeyTypes = [] } = prefs
  const isKnown = (algorithm: string) => Number(knownKeyTypes.includes(keyTypeOf(algorithm)))
  const choose = (kind: Kind, field: string, wanted?: string[]): string[] => {
    const { normal, all } = ALGORITHMS[kind]
    if (wanted) {
      const known = wanted.filter((name) => all.includes(name))
      if (known.length > 0) return known
      throw new RpcError('INVALID_PARAMS', `None of these algorithms is known: ${wanted.join(', ')}`, { field })
    }
    const offered = legacy ? all : normal.filter((name) => !OUTDATED.test(name))
    return pqc ? offered : offered.filter((name) => !POST_QUANTUM.test(name))
  }
  return {
    kex: choose('kex', 'kex', prefs.kex),
    cipher: choose('cipher', 'ciphers', prefs.ciphers),
    hmac: choose('hmac', 'macs', prefs.macs),
    compress: choose('compress', 'legacy'),
    serverHostKey: choose('serverHostKey', 'hostKeys', prefs.hostKeys).toSorted((a, b) => isKnown(b) - isKnown(a)),
  }
}

/**
 * The signature algorithm for a key or certificate. As in `ssh`, an RSA key gets one attempt, because servers limit
 * them.
 */
export function loginAlgorithm(keyType: string, serverNames: readonly string[], prefs: AlgorithmPrefs = {}): string {
  const named = ['rsa-sha2-512', 'rsa-sha2-256'].find((name) => serverNames.includes(name))
  return keyType.replace(/^ssh-rsa/, named ?? (prefs.legacy ? 'ssh-rsa' : 'rsa-sha2-512'))
}

/** A certificate is verified with the key in it, and an RSA key signs under several algorithm names. */
const keyTypeOf = (algorithm: string): string =>
  algorithm.replace('-cert-v01@openssh.com', '').replace(/^rsa-sha2-\d+$/, 'ssh-rsa')
