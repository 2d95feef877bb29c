/*
 * Syncs devices with a test account server and checks how they treat items sealed with the key
 * from before a rotation. Both tests accept a team's vault, rotate its key and then move the
 * device's clock an hour ahead through `ahead`, because a new key version counts as learned only
 * after more than ten minutes. The first test alters pull answers in a proxy; the second sets the
 * server back to before the rotation.
 */
import { expect, test } from 'vitest'
import type { ItemWire } from '#contract/api/sync'
import { toB64U } from '#core-model/bytes'
import { HOUR_MS } from '#core-model/expiry'
import { newId } from '#core-model/ids'
import { sealItem } from '#crypto/envelope'
import { crypto } from '../../../test/profile/profile.ts'
import { hostIn } from '../../../test/profile/records.ts'
import { signInAgain, signUp, startAccountServer } from '../../../test/servers/account-server.ts'
import { startHostileProxy } from '../../../test/servers/hostile-proxy.ts'
import { createSignedTeam } from '../../../test/servers/signed-team.ts'
import { deviceOf, sync } from '../../../test/servers/synced-device.ts'
import { resendLostKeys, rotateVault } from '../team-flows/rotation.ts'
import { acceptVault } from '../team-trust/decisions.ts'

test('a server cannot pass on what somebody writes with the key from before a rotation', async () => {
  const server = await startAccountServer()
  const proxy = await startHostileProxy(server.url)
  const ada = await signUp(server, 'ada')
  const { vault } = await createSignedTeam(ada)
  let ahead = 0
  const { engine, store, ...device } = await deviceOf(proxy.url, ada, { clock: () => Date.now() + ahead })
  await engine.syncNow()
  await engine.decide((trust) => acceptVault(trust, vault.id))
  await rotateVault(engine.trust, vault.id)
  engine.markVaultsStale()
  await engine.syncNow()

  const sealedWithOldKey = (label: string): ItemWire => {
    const host = hostIn(vault, { label })
    const data = toB64U(sealItem(crypto, vault.keys[0]!, 1, host, host))
    const { id, type, vaultId, updatedAt } = host
    return { id, type, vaultId, updatedAt, revision: '1', keyVersion: 1, deleted: false, data }
  }
  // Replaces the items of a real pull answer but keeps the rest of it, cursors included. The
  // handler is removed before the count is returned, so later runs see the server's own answers
  // again.
  const receive = async (...items: ItemWire[]) => {
    const restore = proxy.on('sync.pull', async (_, forward) => {
      const { status, body } = await forward()
      return { status, body: { ...body, items } }
    })
    const { quarantined } = await engine.syncNow()
    restore()
    return quarantined
  }
  // Another device may not have heard of the rotation yet.
  const meanwhile = sealedWithOldKey('written meanwhile')
  // The device has only just noticed the rotation, so `learned` is still 0 and version 1 passes.
  expect(await receive(meanwhile)).toBe(0)
  ahead = HOUR_MS
  // This run, after the jump of the clock, records the new version as learned. Without it, the
  // next item would still be accepted.
  await sync({ engine, store, ...device })
  expect(await receive(sealedWithOldKey('forged'))).toBe(1)
  // When it reads the vault from the beginning, the server sends everything again.
  await store.cursors.set(vault.id, '0')
  // The repeated item matches the mark that the device has kept for it and passes as known, while
  // the other one has no mark. Hence 1 and not 2.
  expect(await receive(sealedWithOldKey('forged too'), { ...meanwhile, revision: '2' })).toBe(1)
  expect(await store.listItems({ type: 'host' })).toMatchObject([{ label: 'written meanwhile', revision: 2 }])

  // A device that has just met the vault has no learned version yet, so an old key alone is no
  // reason for it to reject an item.
  const later = await deviceOf(proxy.url, await signInAgain(server, ada))
  await later.engine.syncNow()
  await later.engine.decide((trust) => acceptVault(trust, vault.id))
  proxy.on('sync.pull', async (_, forward) => {
    const { status, body } = await forward()
    return { status, body: { ...body, items: [meanwhile] } }
  })
  await later.engine.syncNow()
  expect(await later.store.listItems({ type: 'host' })).toMatchObject([{ label: 'written meanwhile' }])
})

test('what somebody has written over hosts with an old key, on a restored server, reaches no device', async () => {
  const server = await startAccountServer()
  const ada = await signUp(server, 'ada')
  const { vault } = await createSignedTeam(ada)
  let ahead = 0
  const device = await deviceOf(server.url, ada, {
    clock: () => Date.now() + ahead,
    // The callback reads `device` only when it is called, which must be after `deviceOf` has
    // returned.
    afterTrustRefresh: (vaults) => resendLostKeys(device.engine.trust, vaults),
  })
  await device.engine.syncNow()
  await device.engine.decide((trust) => acceptVault(trust, vault.id))
  const addresses = ['db.example.com', 'payroll.example.com']
  const hosts = addresses.map((address) => hostIn(vault, { address }))
  await device.store.putItems(hosts.map((entity) => ({ entity })))
  await sync(device)
  // The backup precedes the rotation, so the restored server accepts what is pushed with version
  // 1.
  const restore = server.backUp()
  await rotateVault(device.engine.trust, vault.id)
  device.engine.markVaultsStale()
  await sync(device)
  ahead = HOUR_MS
  await sync(device)

  await restore()
  const changes = []
  for (const { id } of hosts) {
    const { revision, ...host } = (await device.store.getItem(id))!
    // With the device's own version as its past and a far higher number, the content looks like a
    // regular successor of that version.
    const origin = { past: [[host.seq, host.updatedAt]] }
    const forged = { ...host, address: '7.7.7.7', seq: 99_999, updatedAt: Date.now(), origin }
    const data = toB64U(sealItem(crypto, vault.keys[0]!, 1, host, forged))
    const { type, vaultId } = host
    changes.push({ id, type, vaultId, baseRevision: String(revision), keyVersion: 1, deleted: false, data })
  }
  const { results } = await ada.api['sync.push']({ body: { idempotencyKey: newId(), changes } })
  expect(results).toMatchObject([{ status: 'ok' }, { status: 'ok' }])

  await device.store.putItem({ ...hosts[0]!, notes: 'new', updatedAt: Date.now() })
  for (let run = 0; run < 3; run++) {
    device.engine.markVaultsStale()
    await device.engine.syncNow()
  }
  // A new device cannot judge by the key's age, so correct addresses here mean that the server's
  // copies were replaced as well.
  const later = await deviceOf(server.url, await signInAgain(server, ada))
  await later.engine.syncNow()
  await later.engine.decide((trust) => acceptVault(trust, vault.id))
  const found = [device, later].map(async ({ store }) =>
    (await store.listItems({ type: 'host' })).map(({ address }) => address).toSorted(),
  )
  expect(await Promise.all(found)).toEqual([addresses, addresses])
  expect(device.engine.state).toMatchObject({ status: 'idle', pending: 0 })
  expect(device.engine.state.rolledBack).toBeUndefined()
})
