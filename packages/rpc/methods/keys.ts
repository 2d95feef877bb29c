/*
 * Describes the requests that deal with keys, certificates, hardware keys and agents as pairs of
 * zod schemas, one for the params and one for the result, stored under the method name. With such
 * a pair, a peer can check a message before a handler or a caller gets its content. Nothing runs
 * here except the building of the schemas. The objects written out here are strict, so a misspelt
 * or additional field is refused instead of being dropped. Shapes that several methods share are
 * declared once above the table, and private keys travel as text inside the messages.
 */
import { z } from 'zod'
import { CertInfo, CertSerial, CertType, KeyType } from '#core-model/keys/key-types'
import { AgentKeyInfo, AgentPath, Empty, HwKeyInfo, Id, KeyFormat, KeyInfo, Text, UInt } from '../types.ts'

/**
 * A key together with its private half, for the methods that hand over a generated or loaded key.
 * keys.parse does not use it, because there the private key is optional and has another name.
 */
const NewKey = KeyInfo.extend({ privateKey: Text })
/**
 * Signing with a CA key from the params and signing through step-ca give the same result shape, so
 * a caller can treat both alike. The info has the shape that keys.parseCert returns.
 */
const SignedCert = z.strictObject({ certificate: Text, info: CertInfo })
/**
 * A plain object of fields instead of a schema, so that it can be spread into larger strict
 * objects. stepca.provisioners takes it as its whole params, while stepca.oidcStart and
 * stepca.sign add fields of their own. A field added here becomes part of all three.
 */
const StepCa = { caUrl: Text, rootFingerprint: Text }

/** Keys, certificates, hardware keys and agents. */
export const keyMethods = {
  'keys.generate': {
    params: z.strictObject({
      type: z.enum(['ed25519', 'ecdsa', 'rsa', 'sk-ed25519', 'sk-ecdsa']),
      bits: z.int().optional(),
      comment: Text.optional(),
      passphrase: Text.optional(),
      // The remaining fields are for security keys, with the meaning that they have in ssh-keygen.
      application: z.string().startsWith('ssh:').optional(),
      noTouchRequired: z.boolean().optional(),
      verifyRequired: z.boolean().optional(),
      resident: z.boolean().optional(),
      user: z.string().max(32).optional(),
      pin: Text.optional(),
    }),
    result: NewKey,
  },
  'keys.loadSecurityKeys': {
    params: z.strictObject({ pin: Text.optional(), passphrase: Text.optional() }),
    result: z.strictObject({ keys: z.array(NewKey) }),
  },
  'keys.parse': {
    params: z.strictObject({ data: Text, passphrase: Text.optional() }),
    result: KeyInfo.extend({ format: KeyFormat, normalizedPrivateKey: Text.optional() }),
  },
  'keys.changePassphrase': {
    params: z.strictObject({
      privateKey: Text,
      oldPassphrase: Text.optional(),
      newPassphrase: Text.optional(),
    }),
    result: z.strictObject({ privateKey: Text }),
  },
  'keys.fingerprint': {
    params: z.strictObject({ publicKey: Text }),
    result: z.strictObject({
      sha256: z.string().startsWith('SHA256:'),
      md5: z.string().startsWith('MD5:'),
      keyType: KeyType,
      bits: UInt,
    }),
  },

  'keys.parseCert': { params: z.strictObject({ data: Text }), result: CertInfo },
  'keys.signCert': {
    params: z.strictObject({
      caPrivateKey: Text,
      caPassphrase: Text.optional(),
      publicKey: Text,
      certType: CertType,
      keyId: Text,
      serial: CertSerial,
      principals: z.array(Text),
      validAfter: UInt,
      validBefore: UInt,
      maxValiditySec: UInt,
      forceCommand: Text.optional(),
      sourceAddress: Text.optional(),
      extensions: z.array(Text).optional(),
    }),
    result: SignedCert,
  },
  'stepca.provisioners': {
    params: z.strictObject(StepCa),
    result: z.strictObject({
      provisioners: z.array(
        z.strictObject({
          name: Text,
          type: z.enum(['JWK', 'OIDC']),
          clientId: Text.optional(),
          configurationEndpoint: Text.optional(),
        }),
      ),
    }),
  },
  'stepca.oidcStart': {
    params: z.strictObject({ ...StepCa, provisioner: Text, redirectUri: Text }),
    result: z.strictObject({ flowId: Text, authorizationUrl: Text, state: Text }),
  },
  'stepca.sign': {
    params: z.strictObject({
      ...StepCa,
      provisioner: Text,
      password: Text.optional(),
      oidcFlow: Text.optional(),
      oidcCode: Text.optional(),
      publicKey: Text,
      principals: z.array(Text),
      keyId: Text,
      validForSec: UInt.optional(),
    }),
    result: SignedCert,
  },

  'hwkey.list': { params: Empty, result: z.strictObject({ keys: z.array(HwKeyInfo) }) },
  'hwkey.generate': {
    params: z.strictObject({ label: Text.optional(), userPresence: z.boolean().optional() }),
    result: HwKeyInfo,
  },
  'hwkey.delete': { params: z.strictObject({ id: Id }), result: Empty },
  'agent.list': {
    params: z.strictObject({ path: AgentPath.optional() }),
    result: z.strictObject({ keys: z.array(AgentKeyInfo) }),
  },
}
