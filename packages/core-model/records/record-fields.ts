import type { Base, EntityType } from '../base.ts'
import type { ConfigOverrides, InheritableField } from '../hosts/host-config.ts'
import type { Entity, RowMeta } from './entities.ts'
import type { TypeThat } from './record-types.ts'

/** What a field is. A new one does not compile until this file has answered each of these questions. */
export interface FieldRow {
  /**
   * Windows and AI providers never get a secret, and a device that keeps credentials to itself does not sync it. A
   * "login" is one with which the host lets somebody in, so a team that allows only keys has none.
   */
  secret: boolean | 'login'
  merged: Merged
  /** The members of an object. */
  members?: Readonly<Record<string, FieldRow>>
}

/**
 * Under which name a person approves a colleague's change of the field before it acts on their machine. True if it is
 * approved as part of something else: what a host inherits from its group, setting by setting. False for what only
 * concerns names, looks or waiting, and for logins, which the host checks itself.
 */
type Approved = string | boolean

/**
 * What becomes of the edits of two devices. If both have changed the same, a person has to choose.
 *
 * - "alone": compared with nothing but itself.
 * - "members": each member of the object, or element of the list, is merged by itself.
 * - "all members": so are theirs in turn.
 * - "with …": makes sense only together with the other fields that say the same. All are taken from one device.
 * - "by devices": written without a person, so a difference is no conflict.
 * - "by sync": describes where the record is stored, and is no part of its content.
 */
type Merged = 'alone' | 'members' | 'all members' | `with ${string}` | 'by devices' | 'by sync'

const alone = { secret: false, merged: 'alone' } as const
const members = { secret: false, merged: 'members' } as const
const allMembers = { secret: false, merged: 'all members' } as const
const byDevices = { secret: false, merged: 'by devices' } as const
const bySync = { secret: false, merged: 'by sync' } as const
const part = <const Whole extends string>(whole: Whole) => ({ secret: false, merged: `with ${whole}` }) as const
const secret = ({ merged }: FieldRow) => ({ secret: true, merged }) as const
const login = ({ merged }: FieldRow) => ({ secret: 'login', merged }) as const
const approvedAs = <const Name extends string, Row extends FieldRow>(name: Name, row: Row) =>
  ({ ...row, approved: name }) as const
const acts = <Row extends FieldRow>(row: Row) => ({ ...row, approved: true }) as const
const harmless = <Row extends FieldRow>(row: Row) => ({ ...row, approved: false }) as const
const object = <Row extends FieldRow, const Members>(row: Row, rows: Members) => ({ ...row, members: rows }) as const

interface ApprovedRow extends FieldRow {
  approved: Approved
}

/** Asks for the members of each object, too: one of them may be a secret. */
type RowFor<Value> = Value extends readonly unknown[] | string | number | boolean | null | undefined
  ? FieldRow
  : string extends keyof Value
    ? FieldRow
    : FieldRow & { members: { [Name in keyof Value]-?: RowFor<NonNullable<Value[Name]>> } }

/** Where a setting of hosts and groups is edited: a section of the editor, or the reason why it is not there. */
type Editor =
  | 'address'
  | 'sign-in'
  | 'startup'
  | 'network'
  | 'ssh'
  | 'terminal'
  | 'telnet'
  | 'mosh'
  | 'wake'
  | 'misc'
  | `not there: ${string}`

type SettingRow = { is: FieldRow; edited: Editor } & (
  | { approved: false }
  | {
      approved: string
      /** It would act in the name of whoever logs in, so people with a login of their own approve it even at first. */
      asksFirst: boolean
    }
)

/** The settings of hosts and groups. People approve them in this order. */
export const SETTINGS = {
  password: { is: login(part('login')), approved: false, edited: 'sign-in' },
  sshPort: { is: alone, approved: 'port', asksFirst: false, edited: 'address' },
  proxy: {
    is: object(alone, { type: alone, host: alone, port: alone, username: alone, password: secret(alone) }),
    approved: 'proxy',
    asksFirst: false,
    edited: 'network',
  },
  hostChain: { is: alone, approved: 'chain', asksFirst: false, edited: 'network' },
  agentForwarding: { is: alone, approved: 'agentForwarding', asksFirst: false, edited: 'ssh' },
  credentialsFromPersonal: { is: alone, approved: 'credentialsFromPersonal', asksFirst: false, edited: 'sign-in' },
  username: { is: part('login'), approved: 'username', asksFirst: false, edited: 'sign-in' },
  startupCommand: { is: alone, approved: 'startupCommand', asksFirst: true, edited: 'startup' },
  startupSnippetId: { is: alone, approved: 'startupSnippet', asksFirst: true, edited: 'startup' },
  env: { is: members, approved: 'env', asksFirst: true, edited: 'network' },
  recordSessions: { is: alone, approved: 'recordSessions', asksFirst: false, edited: 'misc' },
  recordInput: { is: alone, approved: 'recordInput', asksFirst: true, edited: 'misc' },
  legacyAlgorithms: { is: alone, approved: 'legacyAlgorithms', asksFirst: false, edited: 'ssh' },
  pqc: { is: alone, approved: 'pqc', asksFirst: false, edited: 'ssh' },
  moshServerCommand: { is: alone, approved: 'moshServerCommand', asksFirst: true, edited: 'mosh' },
  telnetPort: { is: alone, approved: 'telnetPort', asksFirst: false, edited: 'telnet' },
  identityId: { is: part('login'), approved: 'identityId', asksFirst: false, edited: 'sign-in' },
  keyId: { is: part('login'), approved: 'keyId', asksFirst: false, edited: 'sign-in' },
  moshEnabled: { is: alone, approved: 'moshEnabled', asksFirst: false, edited: 'mosh' },
  moshPortRange: { is: alone, approved: 'moshPortRange', asksFirst: false, edited: 'mosh' },
  tmuxAttach: {
    is: alone,
    approved: 'tmuxAttach',
    asksFirst: false,
    edited: 'not there: chosen in the picker of tmux sessions',
  },
  tmuxSession: {
    is: alone,
    approved: 'tmuxSession',
    asksFirst: false,
    edited: 'not there: chosen in the picker of tmux sessions',
  },
  shellIntegration: { is: alone, approved: 'shellIntegration', asksFirst: false, edited: 'misc' },
  autocompleteHostLookup: { is: alone, approved: 'autocompleteHostLookup', asksFirst: false, edited: 'misc' },
  metricsStrip: { is: alone, approved: 'metricsStrip', asksFirst: false, edited: 'misc' },
  sessionLogging: { is: alone, approved: 'sessionLogging', asksFirst: false, edited: 'misc' },
  wakeMac: { is: alone, approved: 'wake', asksFirst: false, edited: 'wake' },
  wakeAddress: { is: alone, approved: 'wake', asksFirst: false, edited: 'wake' },
  wakePort: { is: alone, approved: 'wake', asksFirst: false, edited: 'wake' },
  wakeBeforeConnect: { is: alone, approved: 'wakeBeforeConnect', asksFirst: false, edited: 'wake' },
  knockSequence: { is: alone, approved: 'knock', asksFirst: false, edited: 'network' },
  knockDelayMs: { is: alone, approved: 'knock', asksFirst: false, edited: 'network' },

  themeId: { is: alone, approved: false, edited: 'terminal' },
  tabColor: { is: alone, approved: false, edited: 'terminal' },
  fontFamily: { is: alone, approved: false, edited: 'terminal' },
  fontSize: { is: alone, approved: false, edited: 'terminal' },
  lineHeight: { is: alone, approved: false, edited: 'terminal' },
  charset: { is: alone, approved: false, edited: 'terminal' },
  termType: { is: alone, approved: false, edited: 'terminal' },
  backspace: { is: alone, approved: false, edited: 'terminal' },
  connectTimeoutSec: { is: alone, approved: false, edited: 'ssh' },
  autoReconnect: { is: alone, approved: false, edited: 'ssh' },
  keepaliveIntervalSec: { is: alone, approved: false, edited: 'ssh' },
  keepaliveCountMax: { is: alone, approved: false, edited: 'ssh' },
  sftpStartPath: { is: alone, approved: false, edited: 'ssh' },
  autocomplete: { is: alone, approved: false, edited: 'misc' },
  smartHighlight: { is: alone, approved: false, edited: 'misc' },
  notify: { is: alone, approved: false, edited: 'misc' },
  wakeWaitSec: { is: alone, approved: false, edited: 'wake' },
} as const satisfies {
  [Name in InheritableField]: SettingRow & { is: RowFor<NonNullable<ConfigOverrides[Name]>> }
}

/** The fields that all records have, here or on the server. */
export const BASE_FIELDS = {
  id: acts(alone),
  type: acts(alone),
  // Signing in or out replaces the vault around a record.
  vaultId: harmless(alone),
  createdAt: harmless(byDevices),
  updatedAt: harmless(byDevices),
  seq: harmless(bySync),
  updatedBy: harmless(bySync),
  revision: harmless(bySync),
  dirty: harmless(bySync),
  localOnly: harmless(bySync),
} as const satisfies Record<keyof Base | keyof RowMeta | 'type', ApprovedRow>

const config = object(
  members,
  Object.fromEntries(Object.entries(SETTINGS).map(([name, { is }]): [string, FieldRow] => [name, is])),
)

/** The fields of each record type. */
export const RECORD_FIELDS = {
  host: {
    label: harmless(alone),
    address: approvedAs('address', alone),
    parentGroupId: acts(alone),
    tagIds: harmless(members),
    notes: harmless(alone),
    config: acts(config),
    osId: harmless(byDevices),
    osVersion: harmless(byDevices),
    osLike: harmless(byDevices),
    osName: harmless(byDevices),
    osArch: harmless(byDevices),
    osOverride: acts(alone),
    cloudRef: harmless(object(alone, { provider: alone, instanceId: alone, region: alone })),
  },
  group: {
    name: harmless(alone),
    parentGroupId: acts(alone),
    config: acts(config),
    cloudSync: harmless(
      object(members, {
        provider: part('inventory'),
        enabled: alone,
        regions: part('inventory'),
        filter: part('inventory'),
        refreshMinutes: alone,
        // Earlier versions write it at each refresh. Now it stays on the device.
        lastRefreshAt: byDevices,
      }),
    ),
  },
  identity: {
    label: harmless(alone),
    username: acts(part('login')),
    password: harmless(login(part('login'))),
    keyId: acts(part('login')),
  },
  // A host has only one, so no copy can be kept of it. Both edits stay.
  personal_credential: {
    targetHostId: part('target'),
    targetVaultId: part('target'),
    username: alone,
    password: secret(alone),
    keyId: alone,
    identityId: alone,
    savedFor: object(alone, { address: alone, port: alone, proxy: alone, chain: alone }),
  },
  key: {
    label: harmless(alone),
    keyType: acts(part('key')),
    bits: acts(part('key')),
    privateKey: acts(secret(part('key'))),
    publicKey: acts(part('key')),
    fingerprintSha256: acts(part('key')),
    comment: harmless(alone),
    encrypted: acts(part('key')),
    passphrase: harmless(secret(part('key'))),
    source: acts(part('key')),
    hardware: acts(
      object(part('key'), {
        provider: alone,
        handle: alone,
        sk: object(alone, { application: alone, flags: alone, keyHandle: alone }),
      }),
    ),
    ca: acts(object(alone, { maxValiditySec: alone, lastSerial: alone, lastIssuedAt: alone, lastIssuedSerial: alone })),
    stepCa: acts(
      object(alone, {
        url: alone,
        rootFingerprint: alone,
        provisioner: alone,
        provisionerType: alone,
        principals: alone,
      }),
    ),
  },
  certificate: {
    keyId: part('certificate'),
    certificate: part('certificate'),
    certType: part('certificate'),
    principals: part('certificate'),
    validAfter: part('certificate'),
    validBefore: part('certificate'),
    keyIdField: part('certificate'),
    serial: part('certificate'),
    caFingerprintSha256: part('certificate'),
  },
  ca_issued: {
    caKeyId: alone,
    serial: alone,
    certType: alone,
    principals: alone,
    validAfter: alone,
    validBefore: alone,
    subjectFingerprintSha256: alone,
    keyIdField: alone,
    signedAt: alone,
    device: alone,
  },
  known_host: {
    hostPattern: acts(part('entry')),
    port: acts(part('entry')),
    keyType: acts(part('entry')),
    publicKey: acts(part('entry')),
    fingerprintSha256: acts(part('entry')),
    marker: acts(part('entry')),
    revokedFrom: acts(part('entry')),
    comment: harmless(part('entry')),
  },
  tag: { name: alone, color: alone },
  snippet: {
    name: harmless(alone),
    description: harmless(alone),
    script: acts(alone),
    packageId: harmless(alone),
    targetHostIds: acts(alone),
    targetTagRule: acts(object(alone, { tagIds: alone, match: alone })),
    kind: acts(alone),
  },
  snippet_package: { name: alone },
  port_forward_rule: {
    label: acts(alone),
    kind: acts(alone),
    hostId: acts(alone),
    bindAddress: acts(alone),
    bindPort: acts(alone),
    destHost: acts(part('destination')),
    destPort: acts(part('destination')),
    autoStart: acts(alone),
  },
  workspace_template: { name: alone, tabs: alone },
  connection_history: {
    hostId: alone,
    quick: object(alone, { username: alone, address: alone, port: alone }),
    routed: object(alone, {
      username: alone,
      address: alone,
      port: alone,
      hostId: alone,
      configName: alone,
      viaProxy: alone,
      jump: alone,
      keyFiles: alone,
      legacyAlgorithms: alone,
    }),
    protocol: alone,
    label: alone,
    connectedAt: alone,
  },
  command_history: { hostId: alone, command: alone, executedAt: alone, cwd: alone, uses: alone },
  session_log: {
    hostId: part('log'),
    hostLabel: part('log'),
    protocol: part('log'),
    startedAt: part('log'),
    endedAt: part('log'),
    byteLength: part('log'),
    chunkCount: part('log'),
    truncated: part('log'),
    charset: part('log'),
    cols: part('log'),
    rows: part('log'),
    bookmarked: part('log'),
    comment: part('log'),
    authorUserId: part('log'),
    deviceName: part('log'),
    live: part('log'),
  },
  // Only this person's devices write it, and settings that hold a secret are not synced.
  synced_settings: { values: allMembers, teamHeads: alone, ownerDevices: alone, resolvedProposals: alone },
} as const satisfies { [Type in EntityType]: RowsOf<Type> }

type Own<Type extends EntityType> = Omit<Extract<Entity, { type: Type }>, keyof Base | 'type'>
type RowsOf<Type extends EntityType> = Type extends 'synced_settings'
  ? Record<keyof Own<Type>, FieldRow>
  : {
      [Name in keyof Own<Type>]-?: (Name extends 'config' ? FieldRow : RowFor<NonNullable<Own<Type>[Name]>>) &
        (Type extends TypeThat<'isApproved'> ? { approved: Approved } : unknown)
    }

/** The secrets of a record type, apart from those in the settings of hosts and groups. */
export type OwnSecret<Type extends EntityType> = {
  [Name in keyof (typeof RECORD_FIELDS)[Type]]: (typeof RECORD_FIELDS)[Type][Name] extends { secret: false }
    ? never
    : Name
}[keyof (typeof RECORD_FIELDS)[Type]]

type ApprovedIn<Rows> = {
  [Name in keyof Rows]: Rows[Name] extends { approved: infer As extends string } ? As : never
}[keyof Rows]
/** The names under which a change of a shared host is approved, apart from those of known host keys. */
type ApprovedField = ApprovedIn<typeof RECORD_FIELDS.host> | ApprovedIn<typeof SETTINGS>

const approvable = [...Object.values(RECORD_FIELDS.host), ...Object.values(SETTINGS)]
export const APPROVED_FIELDS: readonly ApprovedField[] = [
  ...new Set(approvable.flatMap(({ approved }) => (typeof approved === 'string' ? approved : []))),
]
export const ASKED_FIRST: readonly ApprovedField[] = Object.values(SETTINGS).flatMap((row) =>
  row.approved && row.asksFirst ? row.approved : [],
)
/** Their values are never shown. */
export const APPROVED_SECRETS: ReadonlySet<string> = new Set(
  Object.values<SettingRow>(SETTINGS).flatMap(({ is, approved }) => (is.secret && approved) || []),
)
