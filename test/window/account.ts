/*
 * Opens the settings window on an account page, with prepared answers for a signed-in user and one
 * team. The page travels as an intent, requested before the settings open, and not as an argument
 * to them.
 */
import type { AccountStatus } from '#core-model/account/account-records'
import type { Vault } from '#core-model/records/entities'
import '../../app/renderer/features/account/index.ts'
import type { SubPageId } from '../../app/renderer/features/account/sub-page.ts'
import { requestIntent } from '../../app/renderer/state/intents.ts'
import { vaultWith } from '../profile/records.ts'
import type { Answers } from './bridge.ts'
import { openSettings } from './settings.ts'
import { ADA, TEAM, TEAM_ID, TRUST } from './team.tsx'

/** The status of a signed-in account, by default Ada's, who owns the team in `team.tsx`. */
export const signedInAs = (id: string): AccountStatus => ({
  mode: 'account',
  locked: false,
  serverUrl: 'https://sync.example.com',
  user: { id, email: 'ada@example.com', name: 'Ada', totpEnabled: false },
})

/**
 * `changes` comes last, so it can replace the name and the team as well.
 */
export const teamVault = (name: string, changes: Partial<Vault> = {}): Vault => ({
  ...vaultWith('edit'),
  name,
  teamId: TEAM_ID,
  ...changes,
})

/** Opens a window with one of the account's pages. */
export function openAccountPage(page: SubPageId, answers: Answers = {}) {
  requestIntent('account', { sub: page })
  // A test's `answers` replace a default by whole channel: passing `teams.list` drops `TEAM` but
  // leaves the other seven defaults.
  return openSettings('account', {
    'account.status': () => signedInAs(ADA),
    'sync.status': () => ({ status: 'idle', pending: 0 }),
    'teams.list': () => [TEAM],
    'teams.trust': () => [{ ...TRUST, version: undefined }],
    'vaults.list': () => [],
    'teams.vaultMembers': () => [],
    'teams.knownCredentials': () => [],
    'teams.invites': () => [],
    ...answers,
  })
}
