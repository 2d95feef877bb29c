/*
 * Describes the data flows that the app's privacy list covers: who performs each one, and whether
 * it happens under the present settings. The id list is the source for the rest. Its union type
 * keys the sender table and is the input of the state function, which combines an id with the
 * settings and the account status into a kind and a translation key. Nothing is stored, so a
 * caller gets a fresh answer for the values it passes.
 */
import type { SettingsView } from '#contract/ipc/views/settings'
import type { AccountStatus } from '#core-model/account/account-records'
import { aiAvailability } from '#core-model/ai/ai-endpoint'
import type { LabelKey } from '../../tables.ts'

/**
 * A new id needs an entry in `SENDERS`, or type checking fails. Without a case of its own in
 * `privacyState` it also needs a `privacy.when.<id>` text.
 */
export const PRIVACY_FEATURES = [
  'connections',
  'sync',
  'credentials',
  'logs',
  'presence',
  'folderSync',
  'sso',
  'ai',
  'leaked',
  'updates',
  'notifications',
  'tailscale',
  'cloud',
  'share',
  'discovery',
  'links',
] as const
type PrivacyFeature = (typeof PRIVACY_FEATURES)[number]

/** The part of the application that sends the data. */
export const SENDERS: Record<PrivacyFeature, string> = {
  connections: 'The connection engine (velmarch-core).',
  sync: 'Account sync, in the main process.',
  credentials: 'Account sync.',
  logs: 'Account sync.',
  presence: 'Account sync. Only the ids of hosts in vaults of the team, while you are connected to them.',
  folderSync: 'Folder sync, in the main process, which writes files and sends nothing.',
  sso: 'The account client of the main process.',
  leaked: 'The account client of the main process.',
  ai: 'The AI client of the main process, and only what the preview shows. With the Velmarch server as the provider, account sync passes it on.',
  updates:
    'The update check of the main process. It installs nothing, and trusts only a signed feed: a build without a signing key asks nobody.',
  notifications: 'The main process, which hands them to your system.',
  tailscale: 'The import service of the main process.',
  cloud: 'The import service of the main process.',
  share: 'The main process, which seals the terminal before it leaves this computer.',
  discovery: 'The connection engine (velmarch-core).',
  links: 'The main process, which hands the address to your browser.',
}

interface PrivacyState {
  kind: 'on' | 'off' | 'when'
  textKey: LabelKey
}

/**
 * While `account` is undefined the person counts as signed out, so the four rows that depend on an
 * account read as off.
 */
export function privacyState(id: PrivacyFeature, settings: SettingsView, account?: AccountStatus): PrivacyState {
  const isSignedIn = account?.mode === 'account'
  switch (id) {
    case 'sync':
      return isSignedIn
        ? { kind: 'on', textKey: 'privacy.state.signedIn' }
        : { kind: 'off', textKey: 'privacy.state.notSignedIn' }
    case 'credentials':
      // The stored switch alone is not enough: with `sync.syncCredentials` true but no signed-in
      // account, the answer is still off.
      return switched(isSignedIn && settings['sync.syncCredentials'])
    case 'logs':
      return switched(isSignedIn && settings['sync.syncLogs'])
    case 'presence':
      return switched(isSignedIn && settings['team.sharePresence'])
    case 'ai':
      return switched(aiAvailability(settings).state === 'ready')
    case 'leaked':
      return switched(settings['security.leakedPasswordCheck'])
    case 'updates':
      // Updates need both the switch and an address: enabled with a null feed URL gives off.
      return switched(settings['updater.enabled'] && settings['updater.feedUrl'] !== null)
    default:
      // The remaining ids have no single switch to report. `tailscale`, for example, gives the
      // kind `when` and the key `privacy.when.tailscale`.
      return { kind: 'when', textKey: `privacy.when.${id}` }
  }
}

function switched(isOn: boolean): PrivacyState {
  const kind = isOn ? 'on' : 'off'
  return { kind, textKey: `privacy.state.${kind}` }
}
