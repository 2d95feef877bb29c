/*
 * Hands out a private key as text for a key file. `exportPrivate` loads the record through
 * `keyById`, and checks the kind of key, the rights to its vault, the passphrase and the team's
 * policy before any key text is produced. Only then may the caller's `reencrypt` run, and
 * `keyFileOf` tidies the result. A refusal is an exception, so a returned string has passed the
 * checks.
 */
import { internalError } from '#core-model/errors'
import { errorWithText } from '#core-model/error-text'
import type { SshKey } from '#core-model/keys/credentials'
import type { Vault } from '#core-model/records/entities'
import { effective } from '#core-model/policy/policy'
import { type PolicyBlock, teamValue } from '#core-model/policy/policy-block'
import type { DevicePolicies, PolicyKey } from '#core-model/policy/policy-catalogue'
import { isEditable } from '#core-model/records/rights'
import type { EntityService } from '../context.ts'
import { policyOfVault, policyRefusal } from '../vaults/vault-policy.ts'

/** The forms in which a private key may be exported. */
interface KeyExportRule {
  encrypted: boolean
  plaintext: boolean
  block: PolicyBlock | null
}

interface ExportRequest {
  passphrase?: string | undefined
  reencrypt: (privateKey: string, passphrase: string) => Promise<string>
}

const EVERYTHING: KeyExportRule = { encrypted: true, plaintext: true, block: null }

/** Decides whether a private key may be exported, and returns it. */
export class KeyExportService {
  readonly #entities: EntityService
  readonly #policies: () => DevicePolicies

  constructor(entities: EntityService, policies: () => DevicePolicies) {
    this.#entities = entities
    this.#policies = policies
  }

  async exportPrivate(id: string, { passphrase, reencrypt }: ExportRequest): Promise<string> {
    const key = await keyById(this.#entities, id)
    const vault = (await this.#entities.context.store.listVaults()).find((other) => other.id === key.vaultId)
    if (key.keyType === 'hardware') throw errorWithText('VALIDATION_hardwareKey', { id })
    if (vault && !isEditable(vault)) {
      throw errorWithText('FORBIDDEN_privateKeys', { id })
    }
    // An empty string is falsy, so without this check the key would go out unencrypted as if no
    // passphrase had been asked for.
    if (passphrase === '') throw internalError('VALIDATION', 'An empty passphrase is not a passphrase', { id })
    if (passphrase && key.encrypted) throw errorWithText('VALIDATION_keyPassphrase', { id })

    const { encrypted, plaintext, block } = this.#policyRule(vault)
    // The form that leaves counts, not the stored one: under a rule that blocks only plaintext, an
    // unencrypted key is refused without a passphrase and passes with one.
    if (!(key.encrypted || passphrase ? encrypted : plaintext)) {
      throw policyRefusal(encrypted ? 'plaintext' : 'privateKeys', block)
    }
    return keyFileOf(passphrase ? await reencrypt(key.privateKey, passphrase) : key.privateKey)
  }

  #policyRule(vault: Vault | undefined): KeyExportRule {
    if (!vault?.teamId || vault.permission === 'owner') return EVERYTHING
    const { teamId } = vault
    const policy = policyOfVault(this.#entities.context, vault)
    const blockOf = (key: PolicyKey) => teamValue(this.#policies(), teamId, key)?.block ?? null
    // Comes before `export.plaintext` because it refuses both forms: if both policies are set, the
    // stricter one must win.
    if (effective(policy, 'items.copyOut')?.value === 'sameTeamOnly')
      return { encrypted: false, plaintext: false, block: blockOf('items.copyOut') }
    if (effective(policy, 'export.plaintext')?.value === 'blocked')
      return { encrypted: true, plaintext: false, block: blockOf('export.plaintext') }
    return EVERYTHING
  }
}

/**
 * The key in the format that ssh expects. Keys are stored as they were imported, so the text may be indented, have
 * Windows line breaks or follow other text. Spaces only matter in the lines of old encrypted keys.
 */
function keyFileOf(text: string): string {
  const armour = /(-----BEGIN ((?:[A-Z]+ )*PRIVATE KEY)-----)(.*?)(-----END \2-----)/s
  // The `\2` makes the end line carry the same label as the begin line. Without a match all parts
  // are undefined, and the text is returned as it is, with a final line break.
  const [, begin, , body = '', end] = armour.exec(text) ?? []
  if (!begin) return text.endsWith('\n') ? text : `${text}\n`
  // A colon occurs in header lines but not in base64. With headers, the empty line after them must
  // survive, so the body is split at each line break. Otherwise any white space separates: "
  // AAAA\r\n  BBBB" becomes AAAA and BBBB.
  const lines = body.includes(':') ? body.trim().split(/[^\S\r\n]*(?:\r\n?|\n)[^\S\r\n]*/) : body.match(/\S+/g)
  return [begin, ...(lines ?? []), end, ''].join('\n')
}

export async function keyById(entities: EntityService, id: string): Promise<SshKey> {
  const key = await entities.get(id)
  // A record of another type is reported just like a missing one.
  if (key?.type !== 'key') throw errorWithText('NOT_FOUND_record', { id })
  return key
}
