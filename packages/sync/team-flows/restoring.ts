/*
 * Lets the owner give access back to members for whom this device recorded earlier access, in two
 * steps: `restoreCandidates` builds the list to show, and `restoreAccess` carries out what was
 * chosen from it. The second builds the list again and accepts a choice only if it still matches,
 * so the caller's input never widens access. Checks for all chosen members come before the first
 * change; after that, members are handled one after another.
 */
import { errorWithText } from '#core-model/error-text'
import type { RestoreAccessCandidate, RestoreAccessChoice, VaultAccess } from '#core-model/account/team-views'
import { accessLiveAt } from '#core-model/expiry'
import type { VaultMemberView } from '#contract/api/vaults'
import type { TeamStatement } from '#crypto/statements/codec'
import { safetyNumber } from '#crypto/statements/safety-number'
import { keyChanged, memberKeys } from '../team-trust/checked-keys.ts'
import { signMemberIn } from '../team-trust/drafts.ts'
import { fingerprintOf } from '../team-trust/member-keys.ts'
import { amend, currentStatement } from '../team-trust/signing.ts'
import type { TrustState } from '../team-trust/state.ts'
import { shareVault } from './sharing.ts'

/**
 * Members whom the team's first statement left out, and the access that the owner can restore: at most what they had
 * then, and what the server says they have now.
 */
export async function restoreCandidates(state: TrustState, teamId: string): Promise<RestoreAccessCandidate[]> {
  const statement = await currentStatement(state, teamId)
  // A missing statement ends here too, since its owner is undefined.
  if (statement?.ownerId !== state.userId) throw errorWithText('FORBIDDEN_teamOwner')
  const entries = Object.entries(state.record(teamId).restorable ?? {})
  if (entries.length === 0) return []
  const { api, store } = state.ports
  const team = await api['teams.get']({ params: { id: teamId } })
  const names = new Map((await store.listVaults()).map(({ id, name }) => [id, name]))
  const verified = await state.verifiedKeys()
  const grants = await grantsOf(
    state,
    statement,
    new Set(entries.flatMap(([, had]) => had.map(({ vaultId }) => vaultId))),
  )

  state.keys.refresh()
  // Whoever has left the team by now is not offered.
  const present = entries.filter(([userId]) => team.members.some((member) => member.userId === userId))
  return Promise.all(
    present.map(async ([userId, had]) => {
      const fingerprint = fingerprintOf(await state.keys.of(userId))
      // A fingerprint that the person compared takes precedence over a pinned one. With neither,
      // the key counts as new and gives `no`; a pinned A and a presented B give `changed`. A match
      // with only the pinned key still gives `no`, because nobody compared it.
      const known = verified[userId] ?? (await store.pinnedKeys.get(userId))?.fingerprint
      const isSame = known === undefined || known === fingerprint
      return {
        userId,
        fingerprint,
        safetyNumber: safetyNumber(fingerprint),
        verified: isSame ? (verified[userId] === fingerprint ? 'yes' : 'no') : 'changed',
        // Members who have signed in by now are not changed.
        confirmed: false,
        vaults: had.flatMap(({ vaultId, permission: before }) => {
          const grant = grants.get(vaultId)?.find((row) => row.userId === userId)
          // No grant means that the server lists none for this member, or that `grantsOf` skipped
          // the vault.
          if (!grant || !accessLiveAt(grant.expiresAt, state.now)) return []
          // The lower of both permissions: `edit` then and `view` now gives `view`, and so does
          // `view` then and `edit` now.
          const permission: VaultAccess = before === 'edit' && grant.permission === 'edit' ? 'edit' : 'view'
          const { expiresAt } = grant
          return [{ vaultId, name: names.get(vaultId) ?? null, permission, ...(expiresAt && { expiresAt }) }]
        }),
      }
    }),
  )
}

/** Access by vault, only for vaults that this device could share. */
async function grantsOf(
  { ports: { api, session } }: TrustState,
  { vaults }: TeamStatement,
  vaultIds: ReadonlySet<string>,
): Promise<Map<string, VaultMemberView[]>> {
  const grants = new Map<string, VaultMemberView[]>()
  // Going through the signed vaults leaves out a recorded vault that the statement no longer has.
  // An empty key ring means that this device has no key to share.
  for (const { vaultId } of vaults) {
    if (!vaultIds.has(vaultId) || (await session.ring(vaultId)).size === 0) continue
    grants.set(vaultId, await api['vaults.members.list']({ params: { id: vaultId } }))
  }
  return grants
}

/** Restores the access that the owner chose from the list. If a step fails, the ones before it remain done. */
export async function restoreAccess(
  state: TrustState,
  teamId: string,
  choices: readonly RestoreAccessChoice[],
): Promise<void> {
  // Fingerprints, permissions and expiry are taken from this fresh list; the choices only confirm
  // what the owner saw.
  const candidates = new Map((await restoreCandidates(state, teamId)).map((row) => [row.userId, row]))
  const plan = choices.map((choice) => {
    const candidate = candidates.get(choice.userId)
    if (!candidate) throw changedSince()
    const { userId, fingerprint, verified } = candidate
    // A member whose key is `changed` is refused even if the owner chose exactly the presented
    // fingerprint.
    if (verified === 'changed' || fingerprint !== choice.fingerprint)
      throw keyChanged({ userId, pinned: choice.fingerprint, presented: fingerprint })
    const chosen = new Map(choice.vaults.map(({ vaultId, permission }) => [vaultId, permission]))
    // The choice must cover a member's whole list. A missing vault or another permission fails
    // here, and an extra one fails the length check: three chosen for two offered is refused. The
    // expiry is not compared.
    const isSame = candidate.vaults.every(({ vaultId, permission }) => chosen.get(vaultId) === permission)
    if (!isSame || choice.vaults.length !== candidate.vaults.length) throw changedSince()
    return candidate
  })

  for (const { userId, fingerprint, vaults } of plan) {
    // Earlier members in the loop take time, so the key is read again and must still be the one
    // the owner confirmed.
    const { fp, keys } = await memberKeys(state, teamId, userId)
    if (fp !== fingerprint) throw keyChanged({ userId, pinned: fingerprint, presented: fp })
    // What is signed and then pinned is the key checked just above, before any vault is shared
    // with the member.
    await amend(state, teamId, (draft) => signMemberIn(draft, userId, fp))
    await state.pinKeys(userId, keys)
    for (const { vaultId, permission, expiresAt = null } of vaults)
      await shareVault(state, vaultId, { userId, permission, expiresAt })
  }
}

const changedSince = () => errorWithText('VALIDATION_accessChanged')
