/**
 * The names under which a profile stores what is not a record. What people have is stored under them: never change one.
 * An id follows in place of "*".
 */

/** Values of this device in the table `meta`. Those after "device." are reached through `deviceMeta`. */
export const VALUE_NAMES = [
  'cli.tokens',
  'clock.passed',
  'clock.seen',
  'cloud.refreshedAt',
  // Only earlier versions use it.
  'cred.deleted',
  'cred.index',
  'cred.policyApplied',
  'damage.told',
  'device.approval.*',
  'device.approvals.takenOver',
  'device.autocomplete.disabled.*',
  'device.completion.commands.*',
  'device.forwards.approvals',
  'device.forwards.autoStart.*',
  'device.notifications.account',
  'device.notifications.history',
  'device.notifications.toldOfRoot',
  'device.notifications.unfinishedReported',
  'device.ownEdits.*',
  'device.runs.cutShort',
  'device.sessionLogs.unfinished',
  'device.snippets.approved',
  'device.sshConfigGroup',
  'device.sshConfigMemory',
  'device.teamHosts.approved',
  'device.teamHosts.ownWrites',
  'device.xfer.unfinished',
  'folderSync.known.*',
  'folderSync.state',
  'lock.state',
  'moves.unsent',
  'settings.local',
  'stepCa.approved',
  'sync.account',
  'sync.closedVaults',
  'sync.credentialsWithheld',
  'sync.deviceId',
  'sync.heldDeletions',
  'sync.highWater.*',
  'sync.inflightPush',
  'sync.joinedRecords',
  'sync.joinedSettings',
  // Only earlier versions use it.
  'sync.keptItems',
  'sync.keptVaults',
  'sync.keyInUse.*',
  'sync.last',
  'sync.leftOut',
  'sync.localIds',
  'sync.logUploaded.*',
  'sync.logsWithheld',
  'sync.plannedDeletions',
  'sync.quarantine.*',
  'sync.rejectedEdits',
  'sync.sources',
  'sync.unanswered',
  'sync.unseen.*',
  'team-attest.sent:*',
  'team-rotation.pending:*',
  'team-trust:*',
  'team-trust.index:*',
  'team-trust.migrated:*',
  'team-trust.served:*',
  'telnet.warned.*',
  'trust.verified:*',
  'vaults.primaryLocal',
] as const

/** Secrets that stay on this device, in the table `local_secrets`. */
export const SECRET_NAMES = ['ai.apiKey', 'cloud:aws:*', 'cred:*'] as const

/** What a profile keeps outside its database, in the secrets file. */
export const KEY_NAMES = ['velmarch.appLock', 'velmarch.ddk.*'] as const

type WithId<Name extends string> = Name extends `${infer Start}*` ? `${Start}${string}` : Name
type AfterDevice<Name extends string> = Name extends `device.${infer Rest}` ? Rest : never

export type ValueName = WithId<(typeof VALUE_NAMES)[number]>
export type DeviceValueName = AfterDevice<ValueName>
export type SecretName = WithId<(typeof SECRET_NAMES)[number]>
export type KeyName = WithId<(typeof KEY_NAMES)[number]>
