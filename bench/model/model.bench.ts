// Parses, resolves and searches a library of 20,000 hosts, which opening a profile and the host list depend on.
import { reduceConnect } from '#core-model/connect/connect-reducer'
import { Entity } from '#core-model/records/entities'
import type { Host } from '#core-model/hosts/hosts'
import { searchHosts } from '#core-model/hosts/host-search'
import { hostResolver, placeResolver, resolveHostConfig } from '#core-model/hosts/resolve-host'
import { placeOf, placeText } from '#core-model/hosts/route'
import { byId, contextOf, makeLibrary } from '../../test/profile/library.ts'

/**
 * Measures pure functions of the core on one library in memory, without a database. The hosts are
 * first checked, then resolved in two ways, then searched letter by letter as someone would type.
 * The limits in the labels are only printed, so a slow run does not fail. The single check that
 * can fail the run is the last one, on the identity of a progress record.
 */
const library = makeLibrary()
const { hosts } = library
const context = contextOf(library)

function time(what: string, run: () => unknown): void {
  const start = performance.now()
  run()
  console.log(`${what}: ${(performance.now() - start).toFixed(0)} ms`)
}

/**
 * Serialized ahead, so that the timings below contain only the parsing.
 */
const stored = hosts.map((host) => JSON.stringify(host))
// Without a warm-up, because people wait for the first run.
time('parsed as JSON alone', () => stored.map((text): unknown => JSON.parse(text)))
time('parsed and checked (500 ms at most)', () => stored.map((text) => Entity.parse(JSON.parse(text))))
// `hostResolver(context)` runs once and the function it returns is called for each host, while the
// next line hands over the whole context for every host.
time('resolved as a list (300 ms at most)', () => hosts.map(hostResolver(context)))
time('resolved one by one', () => hosts.map((host) => resolveHostConfig(host, context)))

const placeIn = placeResolver(context)
const searched = {
  tags: byId(library.tags),
  groups: byId(library.groups),
  targetOf: (host: Host) => placeText(placeOf(host, placeIn(host))),
}
// The letters below pass the same `hosts` and `searched` objects, so they are timed after this
// first call has borne the cost of the index.
time('the search index, built while the window is idle', () => searchHosts('', hosts, searched))
/**
 * Every prefix counts as one search: 'wf12' gives 'w', 'wf', 'wf1' and 'wf12'. The four queries
 * make 31 searches.
 */
const typed = ['web-00120 fra', 'root db', 'wf12', 'nothing'].flatMap((query) =>
  Array.from(query, (_, index) => query.slice(0, index + 1)),
)
const letters = typed.map((query) => {
  const start = performance.now()
  searchHosts(query, hosts, searched)
  return performance.now() - start
})
/**
 * With 31 times, `31 >> 1` is 15, the middle of the sorted copy.
 */
const [median, slowest] = [letters.toSorted((a, b) => a - b)[letters.length >> 1]!, Math.max(...letters)]
console.log(`each letter of a search: ${median.toFixed(2)} ms, the slowest ${slowest.toFixed(1)} ms (16 ms at most)`)

// An unchanged record keeps its identity, and is then not sent to the windows again.
const begun = reduceConnect(undefined, { type: 'begin', at: 0, id: 'attempt', protocol: 'ssh', label: 'web' })
const ready = reduceConnect(begun, { type: 'ready', at: 1 })
/**
 * A strict comparison, because an equal copy would still count as changed.
 */
const isSame = reduceConnect(ready, { type: 'step', at: 2, hop: 0, step: 'dial' }) === ready
console.log(`a progress record that an event leaves unchanged is ${isSame ? 'the same object' : 'copied'}`)
if (!isSame) process.exitCode = 1
