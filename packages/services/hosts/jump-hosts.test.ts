/*
 * Saves the same two-step way twice and checks that a saved host is reused only if its address,
 * port, user and way there all match.
 */
import { expect, test } from 'vitest'
import { openProfile } from '../../../test/profile/profile.ts'
import { groupIn, hostIn } from '../../../test/profile/records.ts'
import { saveJumpHosts } from './jump-hosts.ts'

test('the jump hosts of a connection are saved once, with the way to each', async () => {
  const { app, entities, personal, save } = await openProfile()
  const group = groupIn(personal, { config: { sshPort: 2222, username: 'ops' } })
  // Matches although the case differs; port 2222 and the user come from the group.
  const gate = hostIn(personal, { address: 'Gate.example', parentGroupId: group.id })
  // The same private address, but in this network.
  const near = hostIn(personal, { address: '10.0.0.5' })
  await save(group, gate, near)
  const jump = [
    { username: 'ops', address: 'gate.example', port: 2222 },
    { username: null, address: '10.0.0.5', port: null },
  ]

  const [first, second] = await saveJumpHosts(entities, personal.id, jump)
  expect(first).toBe(gate.id)
  // `near` is reached directly, but the second jump goes through `gate`, so a new host is saved
  // with that chain.
  expect(second).not.toBe(near.id)
  expect((await app.hosts.buildConnectContext(second!)).hops.map(({ host }) => host.id)).toEqual([gate.id])
  expect(await saveJumpHosts(entities, personal.id, jump)).toEqual([first, second])
  // Another account is another way.
  expect(await saveJumpHosts(entities, personal.id, [{ ...jump[0]!, username: 'root' }])).not.toContain(gate.id)
})
