// The owner rotates the key of a vault with 100 members. People keep typing meanwhile, so no turn of the event loop may
// be long.
import { mkdtemp, rm } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { createSodiumProvider } from '#crypto/sodium'
import { rotateVault } from '#sync/team-flows/rotation'
import { TrustState } from '#sync/team-trust/state'
import { type Person, signUp } from '../../test/servers/account-server.ts'
import { startAccountServerProcess } from '../../test/servers/account-server-process.ts'
import { amend, createSignedTeam, fingerprintOf, keysFor } from '../../test/servers/signed-team.ts'
import { openDevice } from '../../test/servers/synced-device.ts'
import { time } from '../shared/profile.ts'

const MEMBERS = 100

/**
 * Holds both the server's data and the owner's profile, so it can go only after both are closed.
 */
const data = await mkdtemp(join(tmpdir(), 'velmarch-'))
const server = await startAccountServerProcess(data)
const owner = await signUp(server, 'ada')
const { teamId, vault } = await createSignedTeam(owner)
const members: Person[] = []
/**
 * Kept because the loop replaces the global function, and each replacement must call the real one
 * and not its predecessor.
 */
const { fetch } = globalThis
for (let n = 0; n < MEMBERS; n++) {
  // The server limits the number of new accounts from one address.
  const headers = { 'x-forwarded-for': `10.0.0.${n}` }
  globalThis.fetch = (url, init) => fetch(url, { ...init, headers: { ...headers, ...Object(init?.headers) } })
  const member = await signUp(server, `member${n}`)
  const body = { email: member.email }
  const { token } = await owner.api['teams.invites.create']({ params: { id: teamId }, body })
  await member.api['invites.accept']({ params: { token } })
  members.push(member)
}
// From here on requests go out without the invented address, including those of the measured
// rotations.
globalThis.fetch = fetch
// All members enter in one amendment, after they have accepted their invitations. Each needs both
// entries: one in the team, and one that grants access to the vault.
await amend(owner, teamId, (statement) => {
  for (const member of members) {
    const { userId } = member
    statement.members.push({ userId, fp: fingerprintOf(member), role: 'member', confirmedBy: owner.userId })
    statement.vaults[0]!.access.push({ userId, permission: 'edit' })
  }
})

const device = await openDevice(server.url, owner, { path: join(data, 'profile.db') })
const { store, session, api } = device
// The device is given the vault's present key as version 1, from which the first rotation starts.
await session.putVaultKey(vault.id, 1, vault.keys[0]!)
const ports = { store, session, api, clock: Date.now, serverUrl: server.url, deviceId: async () => owner.device.id }
const state = new TrustState({
  ...ports,
  crypto: await createSodiumProvider(),
  deviceGate: () => ({ appLock: true }),
  live: () => false,
})
// The second rotation runs on the same state and store, so it starts from what the first has left
// there.
for (const which of ['first', 'second'])
  await time(`the ${which} rotation for ${MEMBERS} members (3 s at most)`, () => rotateVault(state, vault.id))
// Two rotations must have left two keys for the member who was added last. Without this check, a
// rotation that skipped people would merely look fast.
if ((await keysFor(members.at(-1)!, vault.id, owner)).length !== 2) throw new Error('A member lacks a key')
await device.close()
await server.stop()
await rm(data, { recursive: true })
