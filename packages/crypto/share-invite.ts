/*
 * Puts everything a guest needs to join a shared session into one link, and takes it apart again.
 * The path carries the session id; the fragment carries the key and the host's user id, separated
 * by a dot. Building throws plain errors for bad arguments, while parsing reports any unusable
 * link as `CRYPTO_BAD_INVITE` with a reason.
 */
import { fromB64U, toB64U } from '#core-model/bytes'
import { assertLen } from './envelope.ts'
import { attempt, CryptoError, type CryptoProvider } from './provider.ts'

export const SHARE_KEY_BYTES = 32

export interface ShareInvite {
  publicUrl: string
  sessionId: string
  shareKey: Uint8Array
  hostUserId: string
}

const UUID = /^[0-9a-f]{8}(-[0-9a-f]{4}){3}-[0-9a-f]{12}$/i

export function createShareKey(provider: CryptoProvider): Uint8Array {
  return provider.randomBytes(SHARE_KEY_BYTES)
}

/** The key comes after "#", because browsers do not send that part to the server. */
export function buildShareInviteUrl(
  publicUrl: string,
  sessionId: string,
  shareKey: Uint8Array,
  hostUserId: string,
): string {
  assertLen('shareKey', shareKey, SHARE_KEY_BYTES)
  if (!UUID.test(sessionId)) throw new Error('sessionId must be a UUID')
  if (!UUID.test(hostUserId)) throw new Error('hostUserId must be a UUID')
  return `${publicUrl.replace(/\/+$/, '')}/share/${sessionId}#${toB64U(shareKey)}.${hostUserId.toLowerCase()}`
}

export function parseShareInviteUrl(link: string): ShareInvite {
  const url = URL.parse(link.trim())
  if (!url) throw badInvite('not a URL')
  // The first group is greedy, so the last `/share/` in the path counts and the base path may
  // contain one too.
  const [, prefix, segment] = /^(.*)\/share\/([^/]+)\/?$/.exec(url.pathname) ?? []
  // Compared with `undefined` because an empty prefix is valid: it means that the server runs at
  // the root.
  if (prefix === undefined || segment === undefined) throw badInvite('no /share/<sessionId> path')
  const sessionId = attempt(
    () => decodeURIComponent(segment),
    () => badInvite('bad session id'),
  )
  if (!UUID.test(sessionId)) throw badInvite('bad session id')

  const fragment = url.hash.slice(1)
  if (fragment === '') throw badInvite('missing key')
  // Neither base64url nor a UUID contains a dot, so the first one is the separator.
  const dot = fragment.indexOf('.')
  if (dot < 0) throw badInvite('missing host')
  const hostUserId = fragment.slice(dot + 1).toLowerCase()
  if (!UUID.test(hostUserId)) throw badInvite('bad host id')
  const shareKey = attempt(
    () => fromB64U(fragment.slice(0, dot)),
    () => badInvite('key is not base64url'),
  )
  if (shareKey.length !== SHARE_KEY_BYTES) throw badInvite('key has the wrong length')
  return { publicUrl: url.origin + prefix, sessionId, shareKey, hostUserId }
}

const badInvite = (reason: string) => new CryptoError('CRYPTO_BAD_INVITE', `Invalid share link: ${reason}`)
