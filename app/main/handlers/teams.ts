import type { AppContainer } from '../container/container.ts'
import type { Router } from '../ipc/router.ts'
import { LOCAL_ONLY, refuseAbsent } from './absent.ts'

export function registerTeamHandlers(router: Router, container: AppContainer): void {
  const account = () => container.app.account

  router.handle('teams.list', () => account()['teams.list']())
  router.handle('teams.trust', () => account().teamTrust())
  router.handle('teams.acceptTeam', ({ teamId, shown }) => account().acceptTeam(teamId, shown))
  router.handle('teams.acceptVault', ({ vaultId }) => account().acceptTeamVault(vaultId))
  router.handle('teams.verifyMember', ({ userId, fingerprint }) => account().verifyTeamMember(userId, fingerprint))
  router.handle('teams.acceptOwnerKey', ({ teamId, fingerprint }) =>
    account().acceptOwnerKeyChange(teamId, fingerprint),
  )
  router.handle('teams.keepOwnerKey', ({ teamId }) => account().keepOwnerKey(teamId))
  router.handle('teams.compareOwnerKeyAgain', ({ teamId, fingerprint }) =>
    account().compareOwnerKeyAgain(teamId, fingerprint),
  )
  router.handle('teams.forget', ({ teamId }) => account().forgetTeam(teamId))
  router.handle('policy.device', () => account().devicePolicies())
  refuseAbsent(router, ['teams.'], ...LOCAL_ONLY)
}
