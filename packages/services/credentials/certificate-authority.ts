/*
 * Turns saved keys into SSH certificate authorities, signs certificates for other saved keys with
 * them, and stores the results as records. A signing request passes the vault, policy and field
 * checks, then an optional approval, then the injected signer. Only after that does a transaction
 * open, which checks the authority again and saves the serial, the history and the certificate
 * together. The service caches nothing between calls: keys and vaults are read afresh through the
 * entity service. A certificate that is already issued can be attached to a key without the
 * signing path.
 */
import { errorWithText } from '#core-model/error-text'
import type { InvokeInput } from '#contract/ipc/invoke'
import { isSharedVault } from '#core-model/records/approvals'
import { newRecord } from '#core-model/ids'
import {
  CA_CLOCK_SKEW_MS,
  CA_DEFAULT_VALIDITY_SEC,
  CA_ISSUED_KEEP_AFTER_END_MS,
  CA_ISSUED_MAX,
  CERT_EXTENSIONS,
  type CertSignFields,
  isStepCaUrl,
  normalizeRootFingerprint,
  randomCertSerial,
  validateCertSign,
} from '#core-model/keys/certificates'
import type { CaIssued, Certificate, SshKey } from '#core-model/keys/credentials'
import type { Vault } from '#core-model/records/entities'
import { internalError } from '#core-model/errors'
import type { KnownHost } from '#core-model/hosts/hosts'
import { effective } from '#core-model/policy/policy'
import type { Params, Result } from '#rpc/methods'
import { assertWritable, getVault } from '../vaults/vault-rules.ts'
import type { EntityService } from '../context.ts'
import { commitKnownHosts } from '../known-hosts/known-hosts.ts'
import { keepsItemsInTeam, policyOfVault } from '../vaults/vault-policy.ts'

export type Issued = Result<'keys.signCert'>
export type CertSigner = (request: Params<'keys.signCert'>) => Promise<Issued>
export type CertSignRequest = InvokeInput<'ca.sign'>

/** What the person approves before a certificate is signed. */
export interface CertSignSummary extends Omit<CertSignFields, 'keyId' | 'maxValiditySec'> {
  caLabel: string
  subjectLabel: string
  subjectFingerprintSha256: string
}

/**
 * A key whose `ca` is known to be set. `requireAuthority` and `unchangedAuthority` produce it, so
 * code behind them needs no further check.
 */
type Authority = SshKey & { ca: NonNullable<SshKey['ca']> }

/**
 * Manages saved keys as SSH certificate authorities, and the certificates that keys get from them or from a step-ca
 * server.
 */
export class CertificateAuthorityService {
  readonly #entities: EntityService
  /**
   * Undefined where nothing can sign. Only `sign` refuses then; the other methods do not use it.
   */
  readonly #signer: CertSigner | undefined
  readonly #deviceName: string

  constructor(entities: EntityService, signer: CertSigner | undefined, deviceName: string) {
    this.#entities = entities
    this.#signer = signer
    this.#deviceName = deviceName
  }

  /**
   * Also changes the limit of a key that already is an authority. Keys without a readable private
   * key are refused, because `sign` has to hand that text to the signer.
   */
  async makeAuthority(keyId: string, maxValiditySec: number): Promise<SshKey> {
    const key = await requireKey(this.#entities, keyId, 'Only a key can be a certificate authority')
    if (key.keyType === 'hardware' || key.keyType.startsWith('sk-') || key.privateKey.trim() === '')
      throw errorWithText('VALIDATION_caHardware')
    // Asked only when the key becomes an authority, so the limit of an existing one can still be
    // changed after a host has started to use it.
    if (!key.ca && (await this.#isLogin(key))) throw errorWithText('VALIDATION_caHostsKey', { field: 'keyId' })
    // The order of the spreads matters: '0' is only a default, and the new limit wins. A key with
    // lastSerial '77' and a limit of 3600 that is given 7200 keeps '77' and gets 7200.
    return this.#entities.save({ ...key, ca: { lastSerial: '0', ...key.ca, maxValiditySec } })
  }

  /** Certificates that were already signed stay valid. */
  async removeAuthority(keyId: string): Promise<void> {
    const key = await this.#entities.require(keyId)
    if (key.type === 'key' && key.ca) await this.#entities.save({ ...key, ca: undefined })
  }

  /**
   * Approval and signing happen outside the transaction, since both may take long. Everything that
   * can be refused from the request alone is refused before the person is asked.
   */
  async sign(request: CertSignRequest, approve?: (summary: CertSignSummary) => Promise<boolean>): Promise<Certificate> {
    if (!this.#signer) throw internalError('NOT_AVAILABLE', 'Signing certificates is not available here')
    const { context } = this.#entities
    const authority = await requireAuthority(this.#entities, request.caKeyId)
    const subject = await requireKey(this.#entities, request.subjectKeyId, 'A certificate is signed for a key')
    const subjectVault = await getVault(context, subject.vaultId)
    // Both vaults must be writable: the certificate is saved beside the subject key, and the last
    // serial is saved in the authority.
    assertWritable(subjectVault)
    const vault = await getVault(context, authority.vaultId)
    assertWritable(vault)

    // The stricter limit wins. An authority that allows 2,592,000 seconds in a team that allows 7
    // days gets 604,800; a limit of Infinity leaves the authority's own in force.
    const longest = Math.min(authority.ca.maxValiditySec, this.#teamLimitSec(vault, subjectVault))
    const fields = fieldsOf(request, subject, longest)
    const problems = validateCertSign(fields)
    if (Object.keys(problems).length > 0)
      throw internalError('VALIDATION', 'The certificate cannot be signed as asked', { fields: problems })
    // The key ID and the limit go to the signer but are left out of what the person is shown.
    const { keyId, maxValiditySec, ...shown } = fields
    const who = { subjectLabel: subject.label, subjectFingerprintSha256: subject.fingerprintSha256 }
    // Without a callback nobody is asked. A refusal ends here, before the private key reaches the
    // signer.
    if (approve && !(await approve({ caLabel: authority.label, ...who, ...shown }))) throw errorWithText('CANCELLED')

    const { certType, principals, validitySec, forceCommand, sourceAddress, extensions } = shown
    // Read after the approval, so that the time the person took to decide does not shorten the
    // certificate's life.
    const now = context.clock()
    const serial = randomCertSerial((count) => context.crypto.randomBytes(count))
    // The start is moved back by the allowed skew, so that a server whose clock is slightly behind
    // accepts the certificate at once; the end still counts from now. Empty restrictions are left
    // out instead of being passed as empty text.
    const issued = await this.#signer({
      caPrivateKey: authority.privateKey,
      caPassphrase: request.caPassphrase ?? authority.passphrase ?? undefined,
      publicKey: subject.publicKey,
      certType,
      keyId,
      serial,
      principals,
      validAfter: now - CA_CLOCK_SKEW_MS,
      validBefore: now + validitySec * 1000,
      maxValiditySec,
      ...(forceCommand && { forceCommand }),
      ...(sourceAddress && { sourceAddress }),
      ...(certType === 'user' && { extensions }),
    })

    // If the authority has changed meanwhile, this throws and the issued certificate is dropped
    // without being saved anywhere.
    return this.#entities.transaction(async (inner) => {
      const current = await unchangedAuthority(inner, authority)
      // Saved for each signing, so that the team's audit log shows who signed.
      await inner.save({
        ...current,
        ca: { ...current.ca, lastSerial: serial, lastIssuedSerial: serial, lastIssuedAt: now },
      })
      // Uses the vault as read before signing; `unchangedAuthority` has just made sure that the
      // key is still in it.
      if (isSharedVault(vault)) await this.#recordIssued(inner, current, issued, now)
      return attach(inner, subject.id, issued)
    })
  }

  attachIssued(keyId: string, issued: Issued): Promise<Certificate> {
    return attach(this.#entities, keyId, issued)
  }

  /**
   * A link of null removes the connection. A new link is checked and normalized before it is
   * saved.
   */
  async setStepCa(keyId: string, link: NonNullable<SshKey['stepCa']> | null): Promise<SshKey> {
    const key = await requireKey(this.#entities, keyId, 'Only a key gets certificates')
    return this.#entities.save({ ...key, stepCa: link ? checkedStepCa(link) : undefined })
  }

  /** The line for a server's list of trusted authorities, or for known_hosts. */
  publicLine({ publicKey, label }: SshKey): string {
    // Keeps the key type and the key data and replaces the comment with the label: "ssh-ed25519
    // AAAA old" with the label "Ops" becomes "ssh-ed25519 AAAA Ops".
    return [...publicKey.trim().split(/\s+/).slice(0, 2), label].join(' ')
  }

  async trustAsHostCa(caKeyId: string, vaultId: string, pattern: string): Promise<KnownHost> {
    const authority = await requireAuthority(this.#entities, caKeyId)
    const hostPattern = pattern.trim()
    const field = { field: 'hostPattern' }
    // Spaces separate the fields of a known_hosts line, so none may occur inside the pattern.
    // Commas may, as they separate its elements.
    if (!/^\S+$/.test(hostPattern)) throw errorWithText('VALIDATION_caHostNames', field)
    const vault = await getVault(this.#entities.context, vaultId)
    assertWritable(vault)
    // Each element is tested by itself: "*.example.com" passes, but "*.example.com,*" is refused
    // because its second element consists of wildcards alone. In a vault that is not shared, "*"
    // is accepted.
    if (isSharedVault(vault) && hostPattern.split(',').some((element) => /^[*?.]+$/.test(element)))
      throw errorWithText('VALIDATION_caEveryHost', field)
    const [keyType, publicKey] = authority.publicKey.trim().split(/\s+/)
    if (!keyType || !publicKey) throw internalError('VALIDATION', 'This key has no public key')

    const marker = 'cert-authority'
    const draft = { hostPattern, port: 22, keyType, publicKey, marker, comment: authority.label } as const
    await commitKnownHosts(this.#entities, [draft], vaultId)
    // The draft has no ID, so the saved entry is found again by its content.
    const trusted = (await this.#entities.list('known_host', vaultId)).find(
      (entry) => entry.marker === marker && entry.hostPattern === hostPattern && entry.publicKey === publicKey,
    )
    if (!trusted) throw internalError('VALIDATION', 'The CA could not be trusted')
    return trusted
  }

  /**
   * Looks only in the key's own vault. Hosts and groups name their key inside `config`, the other
   * types in the record itself.
   */
  async #isLogin({ id, vaultId }: SshKey): Promise<boolean> {
    const types = ['host', 'group', 'identity', 'personal_credential'] as const
    const lists = await Promise.all(types.map((type) => this.#entities.list(type, vaultId)))
    return lists.flat().some((record) => ('config' in record ? record.config : record).keyId === id)
  }

  /** The longest validity that a team allows its members to grant. Throws if they may not sign this key at all. */
  #teamLimitSec(vault: Vault, subjectVault: Vault): number {
    const { context } = this.#entities
    const { teamId } = vault
    if (!teamId || vault.permission === 'owner') return Infinity
    // The certificate is saved in the subject's vault, so signing for a key outside the team would
    // take an item out of it.
    if (subjectVault.teamId !== teamId && keepsItemsInTeam(context, vault)) {
      throw errorWithText('POLICY_LOCKED_ca', { teamId })
    }
    const days = effective(policyOfVault(context, vault), 'grants.maxDays')?.value
    // A missing, zero or negative number of days sets no limit; 30 days become 2,592,000 seconds.
    return typeof days === 'number' && days > 0 ? days * 86_400 : Infinity
  }

  async #recordIssued(entities: EntityService, authority: SshKey, { info }: Issued, now: number): Promise<void> {
    await entities.save({
      ...newRecord(authority.vaultId, now),
      ...factsOf(info),
      type: 'ca_issued',
      caKeyId: authority.id,
      subjectFingerprintSha256: info.publicKeyFingerprintSha256,
      signedAt: now,
      device: this.#deviceName,
    })
    // Runs after the new record is saved, so that it counts too. The filter by authority keeps a
    // busy one from pushing out the records of another.
    const all = (await entities.list('ca_issued', authority.vaultId)).filter(({ caKeyId }) => caKeyId === authority.id)
    // An end of 0 means that the certificate never ends, so such a record can only be removed by
    // the maximum count.
    const hasEnded = ({ validBefore }: CaIssued) => validBefore !== 0 && validBefore + CA_ISSUED_KEEP_AFTER_END_MS < now
    const newest = all.filter((record) => !hasEnded(record)).sort((a, b) => b.signedAt - a.signedAt)
    await entities.delete([...all.filter(hasEnded), ...newest.slice(CA_ISSUED_MAX)].map(({ id }) => id))
  }
}

/**
 * Defaults replace only undefined, so an empty key ID reaches the validation as it is. For a host
 * certificate, any command, source address or extensions in the request are ignored.
 */
function fieldsOf(request: CertSignRequest, subject: SshKey, maxValiditySec: number): CertSignFields {
  const { certType, principals, validitySec = CA_DEFAULT_VALIDITY_SEC, keyId = subject.label } = request
  const {
    forceCommand = '',
    sourceAddress = '',
    extensions = [...CERT_EXTENSIONS],
  } = certType === 'host' ? { extensions: [] } : request
  return { certType, principals, validitySec, maxValiditySec, keyId, forceCommand, sourceAddress, extensions }
}

export async function attach(
  entities: EntityService,
  keyId: string,
  { certificate, info }: Issued,
): Promise<Certificate> {
  // The certificate goes into the vault of its key.
  const { vaultId } = await requireKey(entities, keyId, 'A certificate is attached to a key')
  const own = { type: 'certificate', keyId, certificate, caFingerprintSha256: info.caFingerprintSha256 } as const
  return entities.save({ ...newRecord(vaultId, entities.context.clock()), ...factsOf(info), ...own })
}

/**
 * The certificate's own key ID is renamed, because `keyId` in the stored record is the ID of the
 * saved key.
 */
function factsOf({ serial, certType, principals, validAfter, validBefore, keyId }: Issued['info']) {
  return { serial, certType, principals, validAfter, validBefore, keyIdField: keyId }
}

function checkedStepCa(link: NonNullable<SshKey['stepCa']>): SshKey['stepCa'] {
  const url = link.url.trim().replace(/\/+$/, '')
  if (!isStepCaUrl(url)) throw errorWithText('VALIDATION_caAddress', { field: 'url' })
  const rootFingerprint = normalizeRootFingerprint(link.rootFingerprint)
  if (!rootFingerprint) throw errorWithText('VALIDATION_caAddress', { field: 'rootFingerprint' })
  const provisioner = link.provisioner.trim()
  if (!provisioner) throw internalError('VALIDATION', 'Choose a provisioner', { field: 'provisioner' })
  // Blank names are dropped, but a name with a space or comma inside is refused: " ann " and ""
  // leave "ann", while "ann,bob" fails.
  const principals = link.principals.map((name) => name.trim()).filter((name) => name !== '')
  if (principals.length === 0 || principals.some((name) => /[\s,]/.test(name)))
    throw internalError('VALIDATION', 'Name at least one principal', { field: 'principals' })
  return { url, rootFingerprint, provisioner, provisionerType: link.provisionerType, principals }
}

/** Checks that the authority was not changed by sync while the person decided and the core signed. */
async function unchangedAuthority(entities: EntityService, before: Authority): Promise<Authority> {
  // Returns the record as it is now, not the earlier copy, so that a new label or another
  // signing's serial is not overwritten. A deleted key counts as changed.
  const now = await entities.get(before.id)
  const isSame =
    now?.type === 'key' &&
    (['vaultId', 'privateKey', 'publicKey'] as const).every((field) => now[field] === before[field])
  if (isSame && now.ca?.maxValiditySec === before.ca.maxValiditySec) return { ...now, ca: now.ca }
  throw errorWithText('VALIDATION_caChanged')
}

async function requireAuthority(entities: EntityService, id: string): Promise<Authority> {
  const key = await entities.require(id)
  if (key.type !== 'key' || !key.ca) throw internalError('VALIDATION', 'This key is not a certificate authority')
  return { ...key, ca: key.ca }
}

/**
 * The refusal is the error text for a record of another type.
 */
async function requireKey(entities: EntityService, id: string, refusal: string): Promise<SshKey> {
  const key = await entities.require(id)
  if (key.type !== 'key') throw internalError('VALIDATION', refusal)
  return key
}
