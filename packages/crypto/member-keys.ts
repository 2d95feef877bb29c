/*
 * Passes vault keys between members and remembers which public keys belong to whom. Sealing first
 * compares the recipient's keys with the pinned ones, then encrypts the vault key and signs the
 * result together with its vault, version and recipient. Opening verifies that signature before it
 * decrypts. The remaining functions sign and verify short statements about accounts and teams.
 * Signer and verifier share one function for each message, so changing its layout invalidates
 * existing signatures.
 */
import { hash } from 'node:crypto'
import { concatBytes, fromB64U, toB64U, utf8 } from '#core-model/bytes'
import { assertLen, KEY_BYTES } from './envelope.ts'
import { EARLIER_KEYS_DOMAIN, MEMBERSHIP_DOMAIN } from './labels.ts'
import { CryptoError, type CryptoProvider } from './provider.ts'

export interface MemberPublicKeys {
  userId: string
  boxPk: Uint8Array
  signPk: Uint8Array
}

/** The keys are in unpadded Base64url. */
export interface PinnedMemberKey {
  userId: string
  fingerprint: string
  boxPk: string
  signPk: string
}

/**
 * `get` must return undefined for an unknown user. With null, `checkPin` would report the keys as
 * pinned, and they would never be stored.
 */
export interface PinStore {
  get(userId: string): Promise<PinnedMemberKey | undefined>
  put(entry: PinnedMemberKey): Promise<void>
}

/** A vault key in a sealed box, which its sender signed for one vault, version and recipient. */
export interface SealedVaultKey {
  sealed: Uint8Array
  signature: Uint8Array
}

export interface AddressedVaultKey extends SealedVaultKey {
  vaultId: string
  keyVersion: number
  recipientUserId: string
}

/**
 * Hashes the box key followed by the signing key. The order matters, and the fixed length of 32
 * bytes each makes the border between them unambiguous.
 */
export function publicKeyFingerprint(boxPk: Uint8Array, signPk: Uint8Array): string {
  assertLen('boxPk', boxPk, 32)
  assertLen('signPk', signPk, 32)
  return hash('sha256', concatBytes(boxPk, signPk), 'hex')
}

export function decodePublicKeys(texts: { boxPk: string; signPk: string }) {
  const keys = { boxPk: fromB64U(texts.boxPk), signPk: fromB64U(texts.signPk) }
  assertLen('boxPk', keys.boxPk, 32)
  assertLen('signPk', keys.signPk, 32)
  return keys
}

/** Never accepts a changed key, because that needs a decision by the person. */
export async function checkPin(pins: PinStore, { userId, boxPk, signPk }: MemberPublicKeys) {
  const fingerprint = publicKeyFingerprint(boxPk, signPk)
  const known = await pins.get(userId)
  if (known && known.fingerprint !== fingerprint)
    throw new CryptoError('MEMBER_KEY_CHANGED', `Public keys of user ${userId} changed`, {
      userId,
      pinned: known.fingerprint,
      presented: fingerprint,
    })
  // `pinned` describes the state before the call. Nothing is stored here, so a caller can check
  // keys without accepting them.
  return { fingerprint, pinned: known !== undefined }
}

function pin(pins: PinStore, { userId, boxPk, signPk }: MemberPublicKeys, fingerprint: string): Promise<void> {
  return pins.put({ userId, fingerprint, boxPk: toB64U(boxPk), signPk: toB64U(signPk) })
}

/**
 * Trusts the first keys seen for a user and stores them. Later calls with the same keys write
 * nothing, and other keys make `checkPin` throw before `pin` is reached.
 */
async function verifyOrPinMemberKey(pins: PinStore, member: MemberPublicKeys): Promise<string> {
  const { fingerprint, pinned } = await checkPin(pins, member)
  if (!pinned) await pin(pins, member, fingerprint)
  return fingerprint
}

export async function sealVaultKeyForMember(
  provider: CryptoProvider,
  input: {
    vaultKey: Uint8Array
    vaultId: string
    keyVersion: number
    recipient: MemberPublicKeys
    senderSignSk: Uint8Array
    pins: PinStore
  },
): Promise<SealedVaultKey> {
  const { vaultKey, vaultId, keyVersion, recipient, senderSignSk, pins } = input
  // Both lengths are checked before the pin, so that a call with unusable input does not leave a
  // pin behind.
  assertLen('vaultKey', vaultKey, KEY_BYTES)
  assertLen('senderSignSk', senderSignSk, 64)
  await verifyOrPinMemberKey(pins, recipient)
  const sealed = provider.boxSeal(vaultKey, recipient.boxPk)
  // The signature covers the sealed box, not the key inside, so it can be verified without the
  // recipient's secret key.
  const message = signedMessage({ sealed, vaultId, keyVersion, recipientUserId: recipient.userId })
  return { sealed, signature: provider.signDetached(message, senderSignSk) }
}

export function openSealedVaultKey(
  provider: CryptoProvider,
  input: AddressedVaultKey & {
    recipientKeys: { boxPk: Uint8Array; boxSk: Uint8Array }
    sender: { userId: string; signPk: Uint8Array }
  },
): Uint8Array {
  const { sealed, recipientKeys, sender } = input
  // A sealed box does not show who made it, so only this signature ties the key to a sender. No
  // pins are consulted here: the caller must already know that `signPk` belongs to
  // `sender.userId`.
  if (!vaultKeySignedBy(provider, input, sender.signPk))
    throw new CryptoError('CRYPTO_BAD_SIGNATURE', 'Vault key envelope signature invalid', {
      senderUserId: sender.userId,
    })
  const key = provider.boxSealOpen(sealed, recipientKeys.boxPk, recipientKeys.boxSk)
  // A valid signature says nothing about the content's length, so it is checked after opening.
  if (key.length !== KEY_BYTES) throw new CryptoError('CRYPTO_DECRYPT_FAILED', 'Sealed vault key bad length')
  return key
}

export function vaultKeySignedBy(provider: CryptoProvider, key: AddressedVaultKey, signPk: Uint8Array): boolean {
  return provider.signVerifyDetached(key.signature, signedMessage(key), signPk)
}

/**
 * For vault "vault", version 2 and recipient "bob", the text `|vault|2|bob` follows the bytes of
 * the box.
 */
const signedMessage = ({ sealed, vaultId, keyVersion, recipientUserId }: Omit<AddressedVaultKey, 'signature'>) =>
  concatBytes(sealed, utf8(`|${vaultId}|${keyVersion}|${recipientUserId}`))

/**
 * The domain already ends with "|", so the user ID follows it directly.
 */
const earlierKeysMessage = (userId: string, fingerprint: string) =>
  utf8(`${EARLIER_KEYS_DOMAIN}${userId}|${fingerprint}`)

/** States, with an account's new keys, that it had other ones before. A server cannot claim that of its own keys. */
export const signEarlierKeys = (provider: CryptoProvider, userId: string, fingerprint: string, signSk: Uint8Array) =>
  provider.signDetached(earlierKeysMessage(userId, fingerprint), signSk)

export const areEarlierKeys = (
  provider: CryptoProvider,
  userId: string,
  fingerprint: string,
  signature: Uint8Array,
  signPk: Uint8Array,
): boolean => provider.signVerifyDetached(signature, earlierKeysMessage(userId, fingerprint), signPk)

const membershipMessage = (teamId: string, userId: string) => utf8(`${MEMBERSHIP_DOMAIN}${teamId}|${userId}`)

/** Proves to a server that has lost a member that this account has the keys that the team lists for them. */
export const signMembership = (provider: CryptoProvider, teamId: string, userId: string, signSk: Uint8Array) =>
  provider.signDetached(membershipMessage(teamId, userId), signSk)

export const isMembershipSigned = (
  provider: CryptoProvider,
  teamId: string,
  userId: string,
  signature: Uint8Array,
  signPk: Uint8Array,
): boolean => provider.signVerifyDetached(signature, membershipMessage(teamId, userId), signPk)
