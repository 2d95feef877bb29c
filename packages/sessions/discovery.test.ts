/*
 * Drives `DeviceDiscovery` over a simulated connection, where `found` and `receive` play the core
 * and `sent` holds what it was asked. `search` answers the start request by hand, so a test can
 * let events arrive before the id of the search is known.
 */
import { setImmediate as laterTurn } from 'node:timers/promises'
import { expect, test } from 'vitest'
import { CoreClient } from '#rpc/client'
import type { DiscoveryDevice } from '#rpc/types'
import { wire } from '../../test/core/wire.ts'
import { DeviceDiscovery } from './discovery.ts'

/** The test simulates the core, because a real one would search the network that this computer is in. */
function start() {
  const { transport, sent, receive, lose } = wire()
  const core = new CoreClient(transport)
  const discovery = new DeviceDiscovery(async () => core)
  const found = (scanId: string, fields: Partial<DiscoveryDevice>) => {
    const device = { name: '', host: 'a.local', addresses: [], port: 22, ssh: true, sftp: false, workstation: false }
    receive({ method: 'discovery.found', params: { scanId, device: { ...device, ...fields } } })
  }
  const search = async (scanId: string, meanwhile = () => {}) => {
    const started = discovery.start()
    // Lets `start` fetch the core and send its request, which is then the last one in `sent`.
    await laterTurn()
    meanwhile()
    receive({ id: sent.at(-1)!['id'], result: { scanId } })
    await started
  }
  return { discovery, sent, receive, lose, found, search }
}

test('a search lists each of its devices once, in order, and ignores the events of the previous search', async () => {
  const { discovery, sent, receive, found, search } = start()
  await search('old')
  await search('new', () => {
    found('old', { host: 'stale.local' })
    receive({ method: 'discovery.done', params: { scanId: 'old', reason: 'stopped' } })
    found('new', { host: 'desk.local', ssh: false, addresses: ['FE80::2'] })
  })
  found('new', { host: 'NAS.local' })
  // The same host in other letters replaces the entry before it. Its address is the one that is
  // not link-local, while desk.local has only a link-local one and falls back to its host name.
  found('new', { host: 'nas.local', name: 'Storage', addresses: ['fe80::1', '192.168.1.20'] })
  await laterTurn()
  const devices = [
    { name: 'Storage', address: '192.168.1.20', guessed: false },
    { name: 'desk.local', address: 'desk.local', guessed: true },
  ]
  expect(discovery.snapshot()).toMatchObject({ state: 'scanning', devices })

  discovery.stop()
  found('new', { host: 'late.local' })
  await laterTurn()
  expect([discovery.snapshot(), sent.at(-1)]).toMatchObject([{ state: 'done', devices }, { params: { scanId: 'new' } }])
})

test('a search fails if the core ends, and keeps the devices it has found', async () => {
  const { discovery, found, search, lose } = start()
  await search('scan', () => found('scan', {}))
  await laterTurn()
  lose()
  expect(discovery.snapshot()).toMatchObject({ state: 'failed', devices: [{}], error: { kind: 'CORE_CRASHED' } })
  // A new search on the lost core fails too, but by then it has emptied the list.
  await discovery.start()
  expect(discovery.snapshot()).toMatchObject({ state: 'failed', devices: [] })
})
