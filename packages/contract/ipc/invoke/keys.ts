/*
 * Describes the calls that create, read, export and sign with keys. Generating or importing a key
 * replies with an `EntityView`, whose record later calls refer to by `keyId`. Exports write to a
 * `filePath` and reply with nothing, so private key text is not part of these replies. For
 * certificates, `ca.make` sets the longest validity a key may sign for, and `ca.sign` then names
 * that key as `caKeyId` and the key to certify as `subjectKeyId`.
 */
import { z } from 'zod'
import { Id } from '#core-model/base'
import { boundedText } from '#core-model/text/bounded-text'
import { CA_MAX_VALIDITY_SEC, CA_MIN_VALIDITY_SEC } from '#core-model/keys/certificates'
import { KEY_INPUT_MAX_BYTES } from '#core-model/files/file-limits'
import { CertType, KeyType } from '#core-model/keys/key-types'
import { HwKeyInfo } from '#rpc/types'
import { type InvokeTable, Nothing, UInt, mirror } from '../conventions.ts'
import { EntityView } from '../views/entities.ts'

/**
 * Here `keyId` is the id of a key's record. `ca.sign` does not extend this, because its own
 * `keyId` is free text that goes into the certificate.
 */
const OneKey = z.object({ keyId: Id })
const Label = boundedText(256).min(1)
/**
 * Serves both directions: the file to read in `KeyText`, and the file to write in the exports.
 */
const FilePath = z.string().min(1)
/** Encrypts a written key, or decrypts a read one. */
const Passphrase = z.string().min(1)
/**
 * Both sources are optional here, so this object alone would accept neither or both. Every input
 * built from it has to add `hasOneSource`, as `keys.import` does after extending it and
 * `keys.parse` does directly.
 */
const KeyText = z.object({
  data: boundedText(KEY_INPUT_MAX_BYTES).min(1).optional(),
  filePath: FilePath.optional(),
  passphrase: z.string().optional(),
})
/**
 * Two booleans differ exactly when one source is given. With only `data` this is false !== true,
 * which passes; with both it is false !== false, and with neither true !== true, which both fail.
 * It tests for undefined rather than for empty text, which `min(1)` already refuses.
 */
const hasOneSource = ({ data, filePath }: z.infer<typeof KeyText>): boolean =>
  (data === undefined) !== (filePath === undefined)
/**
 * The message of the failed check, shared so that importing and parsing report the same mistake in
 * the same words.
 */
const oneSource = 'Exactly one of data or filePath is required'

/** The keychain: SSH keys, certificates and their authorities, and hardware keys. */
export const keyInvokes = {
  'keys.generate': {
    in: z.object({
      label: Label,
      type: z.enum(['ed25519', 'ecdsa', 'rsa', 'sk-ed25519', 'sk-ecdsa']),
      bits: z.int().optional(),
      comment: z.string().optional(),
      passphrase: z.string().optional(),
      vaultId: Id.optional(),
      // The remaining fields are for security keys.
      application: boundedText(256).startsWith('ssh:').optional(),
      noTouchRequired: z.boolean().optional(),
      verifyRequired: z.boolean().optional(),
      resident: z.boolean().optional(),
      user: boundedText(32).optional(),
      pin: boundedText(256).optional(),
    }),
    out: EntityView,
  },
  'keys.loadSecurityKeys': {
    in: z.object({
      pin: boundedText(256).min(1),
      passphrase: boundedText(1024).optional(),
      vaultId: Id.optional(),
    }),
    out: z.object({ added: z.array(EntityView), skipped: UInt }),
  },
  'keys.import': {
    in: KeyText.extend({
      label: Label.optional(),
      vaultId: Id.optional(),
      /** The content of the ".pub" file that belongs to the key. */
      publicKey: boundedText(8192).min(1).optional(),
    }).refine(hasOneSource, oneSource),
    out: EntityView,
  },
  'keys.parse': {
    in: KeyText.refine(hasOneSource, oneSource),
    out: z.object({
      kind: z.enum(['private', 'public']),
      keyType: KeyType,
      bits: UInt,
      publicKey: z.string(),
      fingerprintSha256: z.string(),
      comment: z.string(),
      encrypted: z.boolean(),
    }),
  },
  'keys.installOnHost': {
    /** The host's questions carry the id of the job, so that the window can offer to stop it. */
    in: OneKey.extend({ hostId: Id, jobId: z.string().optional() }),
    out: z.object({ outcome: z.enum(['added', 'present']), createdDir: z.boolean(), createdFile: z.boolean() }),
  },
  'keys.derivePublic': { in: OneKey, out: z.object({ publicKey: z.string() }) },
  'keys.exportPublic': { in: OneKey.extend({ filePath: FilePath }), out: Nothing },
  'keys.exportPrivate': { in: OneKey.extend({ filePath: FilePath, passphrase: Passphrase.optional() }), out: Nothing },
  'keys.copyPrivate': { in: OneKey.extend({ passphrase: Passphrase.optional() }), out: Nothing },
  'keys.parseCert': mirror('keys.parseCert'),

  'ca.make': {
    in: OneKey.extend({ maxValiditySec: z.int().min(CA_MIN_VALIDITY_SEC).max(CA_MAX_VALIDITY_SEC) }),
    out: Nothing,
  },
  'ca.remove': { in: OneKey, out: Nothing },
  'ca.sign': {
    in: z.object({
      caKeyId: Id,
      subjectKeyId: Id,
      certType: CertType,
      principals: z.array(z.string()),
      validitySec: z.int().optional(),
      /** The certificate's own identifier, not the id of a record. */
      keyId: z.string().optional(),
      forceCommand: z.string().optional(),
      sourceAddress: z.string().optional(),
      extensions: z.array(z.string()).optional(),
      caPassphrase: z.string().optional(),
    }),
    out: z.object({ certificateId: Id }),
  },
  'ca.trustHost': {
    in: z.object({ caKeyId: Id, vaultId: Id, hostPattern: z.string() }),
    out: z.object({ knownHostId: Id }),
  },

  'hwkey.list': { in: Nothing, out: z.object({ keys: z.array(HwKeyInfo) }) },
  'hwkey.generate': {
    in: z.object({ label: Label, userPresence: z.boolean().optional(), vaultId: Id.optional() }),
    out: EntityView,
  },
  'hwkey.delete': { in: OneKey, out: Nothing },
} satisfies InvokeTable
