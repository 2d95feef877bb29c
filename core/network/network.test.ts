/*
 * Tests the probe and wake-on-LAN through a running core, and `Announcements` directly with
 * handmade records. Sockets on the loopback network stand in for other devices. The search itself
 * runs in a separate process, and that test is skipped where `unshare -n` fails.
 */
import { spawnSync } from 'node:child_process'
import { createSocket } from 'node:dgram'
import { once } from 'node:events'
import { type AddressInfo, createServer } from 'node:net'
import type { Answer } from 'dns-packet'
import { afterAll, beforeAll, expect, test } from 'vitest'
import type { CoreClient } from '#rpc/client'
import { startCore } from '../../test/core/core.ts'
import { Announcements } from './announcements.ts'

let core: CoreClient
beforeAll(async () => void (core = await startCore()))
afterAll(() => core.close())

test('a probe reports whether a port is open', async () => {
  const server = createServer()
  // Port 0 lets the system choose a free one.
  await once(server.listen(0, '127.0.0.1'), 'listening')
  const endpoint = { host: '127.0.0.1', port: (server.address() as AddressInfo).port, timeoutMs: 20_000 }
  expect(await core.methods['net.probe'](endpoint)).toEqual({ outcome: 'open', ms: expect.any(Number) })
  // Once the server has closed, nothing listens on that port, so the same endpoint must now
  // refuse.
  await once(server.close(), 'close')
  expect(await core.methods['net.probe'](endpoint)).toEqual({ outcome: 'refused' })
  // The empty label makes the name invalid, so the lookup fails whatever network there is. The
  // multicast address below cannot be the target of a TCP connection.
  expect(await core.methods['net.probe']({ ...endpoint, host: 'no..name' })).toEqual({ outcome: 'dns' })
  expect(await core.methods['net.probe']({ ...endpoint, host: '224.0.0.1' })).toEqual({ outcome: 'unreachable' })
})

test('a wake-on-LAN packet is sent for every notation of the address', async () => {
  await using socket = createSocket('udp4')
  // This is the broadcast address of the loopback network, so the sender must have broadcasting
  // enabled, yet the packet stays on this computer.
  await once(socket.bind(0, '127.255.255.255'), 'listening')
  for (const mac of ['52:54:00:AB:cd:ef', '52-54-00-ab-cd-ef', '5254.00ab.cdef', '525400abcdef']) {
    const { address, port } = socket.address()
    // The listener comes first in the array and is therefore registered before the packet is sent.
    const [[packet]] = await Promise.all([once(socket, 'message'), core.methods['wol.send']({ mac, address, port })])
    // Six bytes of ff and then the address 16 times make 102 bytes.
    expect((packet as Buffer).toString('hex')).toBe(`ffffffffffff${'525400abcdef'.repeat(16)}`)
  }
  // Mixed separators are refused.
  await expect(core.methods['wol.send']({ mac: '52:54-00:ab:cd:ef' })).rejects.toMatchObject({
    details: { field: 'mac' },
  })
})

test('announcements are combined into one device, within limits', () => {
  const announcements = new Announcements()
  const service = (name: string, target: string, port: number, ttl = 120): Answer => ({
    type: 'SRV',
    name: `${name}._tcp.local`,
    ttl,
    data: { target, port },
  })
  // The NAS is written in two cases but is one host, and its SSH service decides name and port
  // although SFTP came first. Port 0 becomes 22 and the 90 characters are cut to 80. Three records
  // yield no device: a workstation alone, a service with a lifetime of zero, and a printer.
  const records: Answer[] = [
    ...Array.from({ length: 9 }, (_, index): Answer => ({
      type: 'AAAA',
      name: 'NAS.local',
      ttl: 1,
      data: `fd00::${index}`,
    })),
    { type: 'A', name: 'nas.local', ttl: 1, data: '10.0.0.2' },
    service('Files._sftp-ssh', 'NAS.local', 115),
    service('The NAS._ssh', 'nas.local', 2222),
    service('nas [00:11]._workstation', 'nas.local', 9),
    service(`${'x'.repeat(90)}._sftp-ssh`, 'plain.local', 0),
    service('desk._workstation', 'desk.local', 9),
    service('leaving._ssh', 'leaving.local', 22, 0),
    service('printer._ipp', 'printer.local', 631),
  ]
  for (const record of records) announcements.add(record)
  // All ten addresses are stored, IPv4 moves to the front, and the cut to eight drops the last two
  // IPv6 ones.
  const addresses = ['10.0.0.2', ...Array.from({ length: 7 }, (_, index) => `fd00::${index}`)]
  expect(announcements.devices()).toEqual([
    { name: 'The NAS', host: 'nas.local', addresses, port: 2222, ssh: true, sftp: true, workstation: true },
    { name: 'x'.repeat(80), host: 'plain.local', addresses: [], port: 22, ssh: false, sftp: true, workstation: false },
  ])
})

// In a network namespace of its own, so that no packet leaves this computer.
test.runIf(spawnSync('unshare', ['-n', 'true']).status === 0)(
  'a search queries the records that a device left out',
  () => {
    // A new network namespace starts with its loopback interface down. `exec` replaces the shell,
    // so the timeout's signal reaches the search itself.
    const script = `ip link set lo up multicast on && exec "${process.execPath}" "${import.meta.dirname}/../../test/core/isolated-discovery.ts"`
    const { stdout, stderr } = spawnSync('unshare', ['-n', 'sh', '-c', script], { encoding: 'utf8', timeout: 100_000 })
    // Checked before parsing, so that a failed script shows its own message instead of a JSON
    // error.
    expect(stderr).toBe('')
    const device = { name: 'Pi', host: 'pi.local', addresses: ['10.0.0.7'], port: 22, model: 'RPi5' }
    expect(JSON.parse(stdout)).toMatchObject({ device, ends: ['stopped', 'stopped', 'timeout'] })
  },
)
