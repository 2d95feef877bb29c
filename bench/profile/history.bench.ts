// What a typed command and a new connection cost with 200,000 records of history, which only older versions leave.
import { newId } from '#core-model/ids'
import type { Entity } from '#core-model/records/entities'
import { readHistory } from '#sessions/completion/history'
import { startContainer } from '../../test/main/container.ts'
import { hostIn } from '../../test/profile/records.ts'
import { time } from '../shared/profile.ts'

/**
 * Stores two kinds of history for 500 hosts, then times what a window and a session ask for while
 * new records are added. The untimed requests before the first measurement load the history, so
 * that the timings show the cost of keeping it up to date. A snapshot and the memory peak of the
 * whole process come last.
 */
const HOSTS = 500
const RECORDS = 100_000

const main = await startContainer()
const { app } = main.container
const vault = await app.vaults.personal()
const hosts = Array.from({ length: HOSTS }, (_, index) => hostIn(vault, { label: `host ${index}` }))
const now = Date.now()
/**
 * Each index gives two records, so 100,000 make 200,000. They lie ten seconds apart and reach back
 * about eleven and a half days. Every host gets 200 commands, all different, while the list as a
 * whole repeats from index 7919 on, which is service-0 again.
 */
const recordOf = (index: number): Entity[] => {
  const at = now - index * 10_000
  const common = { vaultId: vault.id, createdAt: at, updatedAt: at, hostId: hosts[index % HOSTS]!.id }
  const command = `systemctl status service-${index % 7919} --no-pager`
  return [
    { ...common, id: newId(), type: 'command_history', command, executedAt: at },
    { ...common, id: newId(), type: 'connection_history', protocol: 'ssh', label: 'host', connectedAt: at },
  ]
}
await app.store.putItems(hosts.map((entity) => ({ entity })))
await app.store.putItems(
  Array.from({ length: RECORDS }, (_, index) => recordOf(index))
    .flat()
    .map((entity) => ({ entity })),
)
const hostId = hosts[0]!.id
// The history is read once, when it is first needed.
await main.invoke('history.lastConnected')
await main.invoke('history.list', { kind: 'command' })

for (const which of ['a typed command', 'the next one'])
  await time(which, async () => {
    // The label doubles as the command, so the two rounds add different commands.
    await app.history.addCommand({ vaultId: vault.id, hostId, command: which })
    await readHistory(await app.history.commandsOf(vault.id, hostId), hostId, now)
  })
await time('the history panel of its host', () => main.invoke('history.list', { kind: 'command', hostId }))
await time('the history panel of a local terminal', () => main.invoke('history.list', { kind: 'command' }))
for (const which of ['a connection', 'the next one'])
  await time(which, async () => {
    await app.history.addConnection({ vaultId: vault.id, hostId, protocol: 'ssh', label: 'host' })
    await main.invoke('history.lastConnected')
  })
/**
 * Processor time covers all threads of the process, so it can exceed the elapsed time printed for
 * the snapshot.
 */
const before = process.cpuUsage().user
const snapshot = await time('a snapshot', () => app.snapshots.create('manual'))
console.log(
  `of ${((snapshot?.size ?? 0) / 1e6).toFixed(1)} MB, with ${((process.cpuUsage().user - before) / 1e6).toFixed(1)} s of processor time`,
)
// `maxRSS` is given in kilobytes and is the peak since the start, including the filling above.
console.log(`the process at its largest: ${Math.round(process.resourceUsage().maxRSS / 1024)} MB`)
await main.close()
