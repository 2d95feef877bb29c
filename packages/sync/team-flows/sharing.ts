/*
 * Grants a user access to a vault, or changes the access they have. `shareVault` first settles
 * whose keys to use, then seals the key ring for them, signs the access if the vault belongs to a
 * team, and only then sends the grant. Sealing may run a second time, when the ring is empty or
 * lacks the version that the team's statement names.
 */
import { errorWithText } from '#core-model/error-text'
import type { VaultAccess } from '#core-model/account/team-views'
import { internalError } from '#core-model/errors'
import { ACCESS_END_MAX } from '#core-model/expiry'
import { memberKeys } from '../team-trust/checked-keys.ts'
import { noteSealed } from '../team-trust/notes.ts'
import type { TrustState } from '../team-trust/state.ts'
import { keptEnd, signAccess, teamOfVault } from './changes.ts'
import { sealRing } from './sealing.ts'

export interface Share {
  userId: string
  permission: VaultAccess
  /** Null means until it is revoked; "keep" leaves the expiry time as it is. */
  expiresAt: number | 'keep' | null
}

/**
 * Shares a vault by sealing every version of its key on this device, or changes an existing access. `readKeys` is
 * called if the vault has a newer key that this device has not loaded yet.
 */
export async function shareVault(
  state: TrustState,
  vaultId: string,
  share: Share,
  readKeys: () => Promise<void> = async () => {},
): Promise<void> {
  const { userId, permission, expiresAt } = share
  const { api } = state.ports
  // Null and "keep" carry no time of their own, so only a number is checked here.
  if (typeof expiresAt === 'number') assertAccessEnd(expiresAt, state.now)
  const teamId = await teamOfVault(state, vaultId)
  const { fp, keys, vouched } = await memberKeys(state, teamId, userId)
  // This must come before sealing, which rejects if another key is pinned for the user. Keys that
  // are not vouched for leave the pin unchanged.
  if (vouched) await state.pinKeys(userId, keys)
  // Each call reads the ring again, so a second call includes whatever `readKeys` has loaded in
  // between.
  const seal = () => sealRing(state, vaultId, { userId, ...keys })
  const sealAgain = async () => {
    await readKeys()
    return seal()
  }
  let envelopes = await seal()
  if (envelopes.length === 0) envelopes = await sealAgain()
  if (envelopes.length === 0) throw internalError('NO_VAULT_KEY', `No key held for vault ${vaultId}`)

  const signed = teamId === null ? undefined : await signAccess(state, teamId, vaultId, { ...share, fp })
  const vaults = teamId === null ? [] : state.heads.get(teamId)?.statement.vaults
  const newest = vaults?.find((vault) => vault.vaultId === vaultId)?.keyVersion
  // If this device holds versions 1 and 2 while the statement names 3, the keys are read and the
  // whole ring is sealed again. A vault without a team has no statement, so `newest` is undefined
  // and this is skipped.
  if (newest !== undefined && !envelopes.some(({ keyVersion }) => keyVersion === newest)) envelopes = await sealAgain()
  const keepListedEnd = async () => {
    const members = await api['vaults.members.list']({ params: { id: vaultId } })
    const listed = members.find((member) => member.userId === userId)
    return keptEnd(listed, state.now)
  }
  // A signed access decides the end, so the server is sent the same value that was signed. Without
  // one, "keep" is resolved from the server's member list.
  const end = signed ? signed.expiresAt : expiresAt === 'keep' ? await keepListedEnd() : expiresAt
  // A null end is left out of the body altogether: spreading `false` adds no field.
  await api['vaults.members.grant']({
    params: { id: vaultId, userId },
    body: { permission, keys: envelopes, ...(end !== null && { expiresAt: end }) },
  })
  // Noted only after the grant has succeeded, so a failed request leaves no note that the keys
  // were sealed.
  if (teamId !== null) await noteSealed(state, teamId, [userId])
}

function assertAccessEnd(expiresAt: number, now: number): void {
  // With `now` at 1000, an end of 1000 is refused and 1001 is accepted; `ACCESS_END_MAX` itself is
  // still allowed.
  if (expiresAt <= now || expiresAt > ACCESS_END_MAX) throw errorWithText('VALIDATION_accessEnd')
}
