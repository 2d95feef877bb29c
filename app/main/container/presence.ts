import { findVault } from '#sessions/connect/vaults'
import type { PresencePorts } from '#sessions/presence'
import type { AppContainer } from './container.ts'

export function presencePorts(container: AppContainer): PresencePorts {
  return {
    port: () => (container.isLocked() ? undefined : container.app.sync?.realtime),
    activeHostIds: () =>
      (container.liveSessions?.list() ?? []).flatMap(({ hostId, state }) =>
        hostId === null || state === 'closed' || state === 'error' ? [] : [hostId],
      ),
    async teamVaultOf(hostId) {
      const { entities, vaults } = container.app
      const vault = findVault(await vaults.list(), (await entities.get(hostId))?.vaultId ?? null)
      return vault?.kind === 'team' ? vault.id : undefined
    },
    settings: () => container.app.settings.get(),
    selfUserId: async () => (await container.app.account.status()).user?.id,
    members: async () => (await container.app.account['teams.list']()).flatMap(({ members }) => members),
  }
}
