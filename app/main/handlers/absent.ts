import { INVOKE_CHANNELS } from '#contract/ipc/channels'
import { VelmarchError } from '#core-model/errors'
import type { Router } from '../ipc/router.ts'

/** Requests by name, or by the beginning of their names when that ends in a dot, and what they fail with. */
const ABSENT: readonly (readonly [names: string[], code: string, message: string])[] = [
  [['sync.now'], 'LOCAL_ONLY', 'Not signed in: nothing to sync'],
  [
    ['account.', 'auth.', 'recovery.', 'teams.', 'policy.device', 'sync.resolveHeld', 'keys.publish'],
    'LOCAL_ONLY',
    'No sync server configured (local-only mode)',
  ],
  [['folderSync.'], 'NOT_AVAILABLE', 'This build has no folder sync'],
  [['share.'], 'NOT_AVAILABLE', 'This build shares no sessions'],
  [['notifications.'], 'NOT_AVAILABLE', 'This build has no notifications'],
  [['recordings.', 'session.recording.', 'activity.export'], 'NOT_AVAILABLE', 'This build keeps no recordings'],
  [
    ['logs.list', 'logs.read', 'logs.export', 'logs.bookmark', 'logs.delete'],
    'NOT_AVAILABLE',
    'This build keeps no session logs',
  ],
  [
    ['import.preview', 'import.commit', 'export.sshConfig', 'export.csv', 'knownHosts.importFile', 'tailscale.devices'],
    'NOT_AVAILABLE',
    'This build neither reads nor writes the formats of other programs',
  ],
  [['sshConfig.state'], 'NOT_AVAILABLE', 'This build has no link with ssh_config'],
  [['cli.'], 'NOT_AVAILABLE', 'This build has no command line link'],
  [['cloud.'], 'NOT_AVAILABLE', 'This build has no cloud providers'],
  [['ai.'], 'NOT_AVAILABLE', 'This build has no AI assistance'],
  [['autocomplete.', 'session.probeAutocomplete'], 'NOT_AVAILABLE', 'This build completes no commands'],
  [['fleet.', 'macro.'], 'NOT_AVAILABLE', 'This build has neither fleet runs nor macros'],
]

/** The requests of services that this build does not have. A request that has its handler keeps it. */
export function registerAbsentHandlers(router: Router): void {
  for (const channel of INVOKE_CHANNELS) {
    const matches = (name: string) => (name.endsWith('.') ? channel.startsWith(name) : channel === name)
    const [, code, message] = ABSENT.find(([names]) => names.some(matches)) ?? []
    if (code !== undefined && !router.hasHandler(channel))
      router.handle(channel, () => Promise.reject(new VelmarchError(code, message)))
  }
}
