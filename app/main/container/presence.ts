/*
 * Connects team presence to a profile: whatever may change who is connected, or whether that may
 * be told, leads to a refresh, and each new state goes out as `presence.state`. The ports read the
 * profile anew at every call, so one object serves across locks and unlocks.
 */
import { findVault } from '#sessions/connect/vaults'
import { type PresencePorts, TeamPresence } from '#sessions/presence'
import type { ProfileContext } from '../context/context.ts'

export function createPresence(context: ProfileContext): TeamPresence {
  const presence = new TeamPresence(presencePorts(context))
  const refresh = () => void presence.refresh()
  presence.onChange((state) => context.options.events.emit('presence.state', state))
  // A new account also changes the state of sync.
  for (const event of ['locked', 'unlocked', 'settingsChanged', 'sessionsDropped', 'syncState'] as const)
    context.on(event, refresh)
  // The unsubscriber joins those of this session manager, since a later manager is listened to
  // separately.
  context.on('sessionsMade', ({ manager, offs }) => offs.push(manager.onState(refresh)))
  context.onClose('services', () => presence.dispose())
  return presence
}

function presencePorts(context: ProfileContext): PresencePorts {
  return {
    port: () => (context.isLocked() ? undefined : context.app.sync?.realtime),
    // Local sessions have no host. Sessions that are still connecting count, closed and failed
    // ones do not; a host with two live sessions is listed twice.
    activeHostIds: () =>
      (context.liveSessions?.list() ?? []).flatMap(({ hostId, state }) =>
        hostId === null || state === 'closed' || state === 'error' ? [] : [hostId],
      ),
    async teamVaultOf(hostId) {
      const { entities, vaults } = context.app
      const vault = findVault(await vaults.list(), (await entities.get(hostId))?.vaultId ?? null)
      return vault?.kind === 'team' ? vault.id : undefined
    },
    settings: () => context.app.settings.get(),
    selfUserId: async () => (await context.app.account.status()).user?.id,
    members: async () => (await context.app.account['teams.list']()).flatMap(({ members }) => members),
  }
}
