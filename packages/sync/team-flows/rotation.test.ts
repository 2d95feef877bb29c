/*
 * Checks that an interrupted vault key rotation never leaves a key that the signed statement names
 * but nobody holds. A proxy drops requests or answers at chosen routes, and the tests then compare
 * the key versions on the owner's device with the keys Ben can open.
 */
import { expect, test } from 'vitest'
import { signUp, startAccountServer } from '../../../test/servers/account-server.ts'
import { startHostileProxy } from '../../../test/servers/hostile-proxy.ts'
import { createSignedTeam, join, keysFor, share } from '../../../test/servers/signed-team.ts'
import { trustOf } from '../../../test/servers/trusting-device.ts'
import { resumePendingRotations, rotateVault } from './rotation.ts'

/** A vault that its owner shares with Ben, behind a proxy that can cut the connection. */
async function sharedVault() {
  const server = await startAccountServer()
  const proxy = await startHostileProxy(server.url)
  const [ada, ben, eve] = await Promise.all([signUp(server, 'ada'), signUp(server, 'ben'), signUp(server, 'eve')])
  const { teamId, vault } = await createSignedTeam(ada)
  for (const person of [ben, eve]) await join(ada, teamId, person)
  await share(ada, teamId, vault, { person: ben, permission: 'edit' })
  const device = await trustOf(proxy.url, ada)
  // The device starts with version 1 in its ring, so each rotation that completes adds one version
  // to the lists expected below.
  await device.session.putVaultKey(vault.id, 1, vault.keys[0]!)
  const versions = async () => [...(await device.session.ring(vault.id)).keys()]
  /** Expects that Ben can open every key that the owner's device has. */
  const expectShared = async () =>
    expect(await keysFor(ben, vault.id, ada)).toEqual([...(await device.session.ring(vault.id)).values()])
  return { proxy, device, vault, teamId, versions, expectShared, people: { ada, ben, eve } }
}

// `isKept` tells whether the request reaches the server before the connection is cut. Only in the
// first case is nothing signed, so resuming adds no version there.
test.each([
  ['before the signature is sent', 'teams.statements.post', false, [1]],
  ['before the answer to the signature', 'teams.statements.post', true, [1, 2]],
  ['before the keys are sent', 'vaults.rotate', false, [1, 2]],
  ['before the answer to the keys', 'vaults.rotate', true, [1, 2]],
] as const)('a rotation that is cut off %s loses no key', async (_, route, isKept, resumed) => {
  const { proxy, device, vault, versions, expectShared } = await sharedVault()
  const rotateWithoutAnswer = async () => {
    const restore = proxy.on(route, async (_asked, forward) => {
      // Forwarding first makes the server act on the request although the device never sees the
      // answer.
      if (isKept) await forward()
      return undefined
    })
    await expect(rotateVault(device.get(), vault.id)).rejects.toMatchObject({ code: 'NETWORK' })
    restore()
  }
  await rotateWithoutAnswer()
  // After the restart, the pending key must come from storage and not from memory.
  device.restart()
  await device.read()
  await resumePendingRotations(device.get(), await device.api['vaults.list']())
  expect(await versions()).toEqual(resumed)
  await expectShared()

  await rotateWithoutAnswer()
  // The person presses the button again, before the team was refreshed.
  await rotateVault(device.get(), vault.id)
  // A signed attempt is finished as version 3 before the new rotation adds 4. If the signature
  // never arrived, the attempts reuse the pending key for version 2, so only 1 and 2 exist.
  expect(await versions()).toHaveLength(isKept || route === 'vaults.rotate' ? 4 : 2)
  await expectShared()
})

test('if the statement of one rotation arrives during the next, its key is kept', async () => {
  const { proxy, device, vault, versions, expectShared } = await sharedVault()
  let arrive: (() => Promise<unknown>) | undefined
  const restore = proxy.on('teams.statements.post', async (_, forward) => {
    // During the second rotation, the first one's held request is delivered ahead of the new one,
    // which then comes too late for its epoch.
    if (arrive) {
      restore()
      await arrive()
      return forward()
    }
    arrive = forward
    return undefined
  })
  await expect(rotateVault(device.get(), vault.id)).rejects.toMatchObject({ code: 'NETWORK' })
  // Both attempts use the same key for version 2, so this failure must not delete it: the
  // statement that did arrive commits to it.
  await expect(rotateVault(device.get(), vault.id)).rejects.toMatchObject({ code: 'TEAM_STATEMENT_EPOCH' })
  await resumePendingRotations(device.get(), await device.api['vaults.list']())
  expect(await versions()).toEqual([1, 2])
  await expectShared()
})
