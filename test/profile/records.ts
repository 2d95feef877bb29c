/*
 * Builds records for tests with plain defaults. `base` supplies a new id, the vault and fixed
 * times, and each factory adds the fields of its type. Records that depend on a host or key take
 * that record as an argument and copy its id, so the links between them hold.
 */
import type { Certificate, Identity, PersonalCredential, SshKey } from '#core-model/keys/credentials'
import type { Vault } from '#core-model/records/entities'
import type { PortForwardRule } from '#core-model/records/forwards'
import type { Group, Host, Tag } from '#core-model/hosts/hosts'
import { newId } from '#core-model/ids'
import type { Snippet, SnippetPackage } from '#core-model/snippets/snippets'

type In = Pick<Vault, 'id'>
/**
 * Equal arguments still give different records, because each call makes a new id. The times are
 * older than 1,000,000, where the clock of `openProfile` starts.
 */
export const base = ({ id }: In) => ({ id: newId(), vaultId: id, createdAt: 1, updatedAt: 1 })

/** A personal vault or one of a team, depending on the permission. */
export const vaultWith = (permission: Vault['permission']): Vault => ({
  id: newId(),
  kind: permission === 'owner' ? 'local' : 'team',
  name: permission,
  teamId: null,
  permission,
  keyVersion: 1,
  loggingEnabled: false,
  rotationRequired: false,
})

/** The record in the form that windows get. */
export const viewOf = <Row>(row: Row) => ({ ...row, revision: 1, dirty: false, localOnly: false })

/**
 * `fields` can replace even the id and vault from `base`. A nested value such as `config` is
 * replaced whole, not merged.
 */
export const hostIn = (vault: In, fields: Partial<Host> = {}): Host => ({
  ...base(vault),
  type: 'host',
  label: 'web',
  address: 'web.example.com',
  parentGroupId: null,
  tagIds: [],
  notes: '',
  config: {},
  ...fields,
})

export const groupIn = (vault: In, fields: Partial<Group> = {}): Group => ({
  ...base(vault),
  type: 'group',
  name: 'servers',
  parentGroupId: null,
  config: {},
  ...fields,
})

export const tagIn = (vault: In, name: string): Tag => ({ ...base(vault), type: 'tag', name })

export const identityIn = (vault: In, fields: Partial<Identity> = {}): Identity => ({
  ...base(vault),
  type: 'identity',
  label: 'root',
  username: 'root',
  password: null,
  keyId: null,
  ...fields,
})

/**
 * Keys share one fingerprint and public key unless `fields` sets others, so tests that compare
 * keys by these must pass their own.
 */
export const keyIn = (vault: In, fields: Partial<SshKey> = {}): SshKey => ({
  ...base(vault),
  type: 'key',
  label: 'key',
  keyType: 'ed25519',
  bits: 256,
  privateKey: 'private half',
  publicKey: 'ssh-ed25519 AAAA',
  fingerprintSha256: 'SHA256:abc',
  comment: '',
  encrypted: false,
  passphrase: null,
  source: 'generated',
  ...fields,
})

/**
 * Goes into the vault of its key, whose `vaultId` is passed to `base` as if it were a vault.
 */
export const certificateFor = (key: SshKey): Certificate => ({
  ...base({ id: key.vaultId }),
  type: 'certificate',
  keyId: key.id,
  certificate: 'ssh-ed25519-cert-v01@openssh.com AAAA',
  certType: 'user',
  principals: ['root'],
  validAfter: 0,
  validBefore: 0,
  keyIdField: '',
  serial: '1',
  caFingerprintSha256: 'SHA256:ca',
})

export const ruleFor = (host: Host, fields: Partial<PortForwardRule> = {}): PortForwardRule => ({
  ...base({ id: host.vaultId }),
  type: 'port_forward_rule',
  label: 'proxy',
  kind: 'dynamic',
  hostId: host.id,
  bindAddress: '127.0.0.1',
  bindPort: 1080,
  autoStart: 'none',
  ...fields,
})

/**
 * Takes the vault separately, unlike `ruleFor`, so the credential can be in a personal vault while
 * its host is in a team's. Without `fields` it holds only the link to the host.
 */
export const credentialFor = (host: Host, vault: In, fields: Partial<PersonalCredential> = {}): PersonalCredential => ({
  ...base(vault),
  type: 'personal_credential',
  targetHostId: host.id,
  ...fields,
})

export const packageIn = (vault: In): SnippetPackage => ({ ...base(vault), type: 'snippet_package', name: 'tools' })

/**
 * Belongs to no package at first. Pass the id of a record from `packageIn` as `packageId` to link
 * them.
 */
export const snippetIn = (vault: In, fields: Partial<Snippet> = {}): Snippet => ({
  ...base(vault),
  type: 'snippet',
  name: 'uptime',
  description: '',
  script: 'uptime',
  packageId: null,
  targetHostIds: [],
  ...fields,
})
