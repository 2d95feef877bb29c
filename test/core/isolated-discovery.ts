// Run this in a separate network namespace. It simulates a device that answers only direct questions, lets a core
// search for it, and prints the result.
import type { Answer } from 'dns-packet'
import multicastDns from 'multicast-dns'
import { startCore } from './core.ts'

/**
 * Each answer leads to the next question: PTR names the service instance, its SRV record names the
 * host pi.local, and the A record gives that host's address. The model is in a TXT record under
 * another service name, which none of the other records mentions.
 */
const RECORDS: Answer[] = [
  { type: 'PTR', name: '_ssh._tcp.local', ttl: 120, data: 'Pi._ssh._tcp.local' },
  { type: 'SRV', name: 'Pi._ssh._tcp.local', ttl: 120, data: { target: 'pi.local', port: 22 } },
  { type: 'A', name: 'pi.local', ttl: 120, data: '10.0.0.7' },
  { type: 'TXT', name: 'Pi._device-info._tcp.local', ttl: 120, data: ['model=RPi5'] },
]

const responder = multicastDns({ interface: '127.0.0.1', bind: '0.0.0.0' })
responder.on('query', ({ questions }) =>
  responder.respond(
    RECORDS.filter((record) => questions.some(({ type, name }) => record.type === type && record.name === name)),
  ),
)

const core = await startCore()
const ends: string[] = []
core.onNotification('discovery.done', ({ reason }) => ends.push(reason))
/**
 * Devices reported without a model or an address are passed over, so this waits until both are
 * known.
 */
const found = new Promise((resolve) =>
  core.onNotification(
    'discovery.found',
    ({ device }) => device.model && device.addresses.length > 0 && resolve(device),
  ),
)
await core.methods['discovery.start']({ timeoutMs: 60_000 })
const device = await found
await core.methods['discovery.stop'](await core.methods['discovery.start']({ timeoutMs: 60_000 }))
/**
 * Registered only now, so that an end reported before does not count as the timeout.
 */
const timedOut = new Promise((resolve) => core.onNotification('discovery.done', resolve))
await core.methods['discovery.start']({ timeoutMs: 1000 })
await timedOut

console.log(JSON.stringify({ device, ends }))
core.close()
responder.destroy()
