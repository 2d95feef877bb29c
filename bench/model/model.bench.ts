// Parses and resolves a library of 20,000 hosts, which opening a profile and rendering the host list depend on.
import { reduceConnect } from '#core-model/connect/connect-reducer'
import { Entity } from '#core-model/records/entities'
import { hostResolver, resolveHostConfig } from '#core-model/hosts/resolve-host'
import { contextOf, makeLibrary } from '../../test/profile/library.ts'

const library = makeLibrary()
const { hosts } = library
const context = contextOf(library)

function time(what: string, run: () => unknown): void {
  const start = performance.now()
  run()
  console.log(`${what}: ${(performance.now() - start).toFixed(0)} ms`)
}

const stored = hosts.map((host) => JSON.stringify(host))
// Without a warm-up, because people wait for the first run.
time('parsed as JSON alone', () => stored.map((text): unknown => JSON.parse(text)))
time('parsed and checked (500 ms at most)', () => stored.map((text) => Entity.parse(JSON.parse(text))))
time('resolved as a list (300 ms at most)', () => hosts.map(hostResolver(context)))
time('resolved one by one', () => hosts.map((host) => resolveHostConfig(host, context)))

// An unchanged record keeps its identity, and is then not sent to the windows again.
const begun = reduceConnect(undefined, { type: 'begin', at: 0, id: 'attempt', protocol: 'ssh', label: 'web' })
const ready = reduceConnect(begun, { type: 'ready', at: 1 })
const isSame = reduceConnect(ready, { type: 'step', at: 2, hop: 0, step: 'dial' }) === ready
console.log(`a progress record that an event leaves unchanged is ${isSame ? 'the same object' : 'copied'}`)
if (!isSame) process.exitCode = 1
