/*
 * Decides which settings travel between a person's devices and defines the schemas of the record
 * that carries them. One table of flags drives everything: the synced keys are picked from the
 * full settings schema, and `patchOf` then strips their defaults, so a patch holds only what was
 * really set. Font size and shortcuts get looser schemas, because another device may send values
 * that this one would not produce. The record can also carry team heads, device revisions and
 * resolved proposals beside the settings.
 */
import { z } from 'zod'
import { Base, Id } from '../base.ts'
import { boundedText } from '../text/bounded-text.ts'
import { normalizeFontSize } from '../appearance/fonts.ts'
import { type SettingKey, settingsSchema } from './settings.ts'
import { tolerantShortcuts } from './shortcuts.ts'

/** Whether a setting is synced to the person's other devices. All others stay on this device. */
const IS_SYNCED = {
  appTheme: true,
  appThemeName: true,
  appAccent: true,
  language: false,
  terminalThemeId: true,
  customThemes: true,
  fontFamily: true,
  fontSize: true,
  lineHeight: true,
  ligatures: true,
  boldText: true,
  boldIsBright: true,
  keepTextReadable: true,
  cursorStyle: true,
  cursorBlink: true,
  scrollback: true,
  bell: true,
  copyOnSelect: true,
  rightClick: true,
  pasteWarning: true,
  keywordHighlight: true,
  smartHighlight: true,
  autocomplete: true,
  autocompleteHostLookup: true,
  autocompleteTab: true,
  aiEnabled: true,
  'ai.previewBeforeSend': true,
  defaultTermType: true,
  localShellPath: false,
  optionAsMeta: true,
  wordSeparators: true,
  'ssh.keepaliveIntervalSec': true,
  'ssh.keepaliveCountMax': true,
  'ssh.connectTimeoutSec': true,
  'ssh.autoReconnect': true,
  'ssh.legacyAlgorithms': true,
  'ssh.pqc': true,
  'ssh.agentForwarding': true,
  'ssh.systemAgent': false,
  'ssh.agentSource': false,
  'ssh.agentPath': false,
  'ssh.hostKeyPolicy': true,
  'ssh.configLink': false,
  'hosts.reachability': false,
  'links.handleSsh': false,
  'sftp.showHidden': true,
  'sftp.openWith': false,
  'sftp.downloadDir': false,
  'sftp.conflictDefault': true,
  'sftp.verifyResumed': false,
  'sftp.unfinishedDays': false,
  'sftp.trash': true,
  'security.appLock': false,
  'security.autoLockMinutes': false,
  'security.lockOnSleep': false,
  'security.biometric': false,
  'security.clipboardClearSec': false,
  'policy.personalOptIn': false,
  'background.keepAlive': false,
  'background.wakeLock': false,
  'background.wifiLock': false,
  'background.disconnectAfterMin': false,
  'terminal.connectScreen': true,
  'terminal.connectPace': true,
  'terminal.localEcho': false,
  'terminal.backgroundOpacity': false,
  'terminal.backgroundBlur': false,
  'terminal.backgroundInBackups': false,
  'terminal.shakeAction': false,
  'terminal.predictiveText': false,
  'terminal.keyboardMode': false,
  'background.notificationsAsked': false,
  'security.blockScreenshots': false,
  'security.leakedPasswordCheck': false,
  'updater.enabled': false,
  'updater.feedUrl': false,
  'sync.syncCredentials': false,
  'sync.syncLogs': false,
  'team.sharePresence': true,
  'ai.provider': false,
  shortcuts: true,
  'tailscale.controlUrl': false,
  shortcutsLocal: false,
  snippetShortcuts: false,
  hostsSort: false,
  hostsView: false,
  hostsGroupByTag: false,
  'forms.defaultMode': false,
  windowBounds: false,
  lastSession: false,
  lastSftpPaths: false,
  lastSftpTabs: false,
  'logging.byVault': false,
  'recording.maxSizeMb': false,
  'recording.retentionDays': false,
  'recording.storageMb': false,
  'notifications.enabled': false,
  'notifications.kinds': false,
  'notifications.whenInFront': false,
  'notifications.sound': false,
  'notifications.hideDetails': false,
  'notifications.quietHours': false,
  'notifications.longCommandSec': false,
  'notifications.quietMin': false,
  'notifications.rules': false,
} as const satisfies Record<SettingKey, boolean>

/**
 * Maps each key to itself or to `never`, and indexing with the union then drops the `never`
 * entries. This needs the `as const` above: with plain `boolean` flags no key would extend `true`,
 * and the union would be empty.
 */
type SyncedKey = { [Key in SettingKey]: (typeof IS_SYNCED)[Key] extends true ? Key : never }[SettingKey]
/**
 * Only the type is narrowed. The object still has the `false` entries at run time, and `pick`
 * skips those.
 */
const syncedOnly: Pick<typeof IS_SYNCED, SyncedKey> = IS_SYNCED
const synced = settingsSchema.pick(syncedOnly)

/**
 * The names come from the picked schema, so this list cannot differ from the keys that a patch
 * accepts.
 */
export const SYNCED_SETTING_KEYS = synced.keyof().options

/**
 * Holds the settings that are not synced too, so a lookup can tell a local setting (`synced:
 * false`) from an unknown name (undefined).
 */
export const SETTINGS_META: ReadonlyMap<string, { synced: boolean }> = new Map(
  Object.entries(IS_SYNCED).map(([key, isSynced]) => [key, { synced: isSynced }]),
)

/**
 * `patchOf` calls `unwrap` on each schema, so a setting must have a default or be optional.
 */
type Wrapped = z.ZodDefault | z.ZodOptional
/**
 * Repeats in types what `patchOf` does at run time. Change both together, because a cast joins
 * them.
 */
type Patch<Shape extends Record<string, Wrapped>> = {
  [Key in keyof Shape]: z.ZodOptional<ReturnType<Shape[Key]['unwrap']>>
}

/** A schema for any subset of these settings. Missing ones stay missing instead of getting their defaults. */
export function patchOf<Shape extends Record<string, Wrapped>>(shape: Shape) {
  // Unwrapping before `optional` removes the default. With the default left in place, a patch of
  // only `{ fontSize: 14 }` would come out with a value for the other defaulted settings as well,
  // and applying it would overwrite what this device has.
  const entries = Object.entries(shape).map(([key, schema]) => [key, z.optional(schema.unwrap())])
  // `Object.fromEntries` loses the link between a key and its schema, and the cast restores it.
  return z.object(Object.fromEntries(entries) as Patch<Shape>)
}

/**
 * The two fields below replace those from `patchOf`. A size is normalized before it is validated,
 * while a value that is not a finite number goes on unchanged and is refused by the schema. Keys
 * outside the synced set, such as `language`, are stripped without an error.
 */
export const SyncedSettingsPatch = patchOf(synced.shape).extend({
  // Another device may have sizes between two steps.
  fontSize: z
    .preprocess(
      (size) => (Number.isFinite(size) ? normalizeFontSize(size, 'desktop') : size),
      settingsSchema.shape.fontSize.unwrap(),
    )
    .optional(),
  // Shortcuts for actions that only a newer version knows are kept.
  shortcuts: z.preprocess(tolerantShortcuts(false), z.record(z.string(), z.string())).optional(),
})
export type SyncedSettingsPatch = z.infer<typeof SyncedSettingsPatch>

/** The newest statement of each team that any of the account's devices has seen. */
export const TeamChainHeads = z.record(
  Id,
  z.object({ epoch: z.int().min(1), hash: z.string().regex(/^[0-9a-f]{64}$/) }),
)
/**
 * The type shows a plain number and string, but parsing also requires an epoch of at least 1 and a
 * hash of 64 lowercase hexadecimal digits.
 */
export type TeamChainHeads = z.infer<typeof TeamChainHeads>

/** For each device, the revision of its statement checker, and when that was recorded. */
export const OwnerDeviceRevs = z.record(
  boundedText(64).min(1),
  z.object({ verifierRev: z.int().min(0), appVersion: boundedText(64).optional(), at: z.number() }),
)
export type OwnerDeviceRevs = z.infer<typeof OwnerDeviceRevs>

/** The creation times of proposals that a device of this account has closed. */
export const ResolvedProposals = z.record(z.string().regex(/^[A-Za-z0-9_-]{22}$/), z.number())
/**
 * Keys are plain strings in the type. Parsing accepts only those with exactly 22 letters, digits,
 * hyphens or underscores.
 */
export type ResolvedProposals = z.infer<typeof ResolvedProposals>

/**
 * `values` is required, but an empty object passes because each of its fields is optional. The
 * three fields after it may be left out.
 */
export const SyncedSettings = Base.extend({
  type: z.literal('synced_settings'),
  /** Empty in a record with team heads. */
  values: SyncedSettingsPatch,
  teamHeads: TeamChainHeads.optional(),
  ownerDevices: OwnerDeviceRevs.optional(),
  resolvedProposals: ResolvedProposals.optional(),
})
export type SyncedSettings = z.infer<typeof SyncedSettings>
