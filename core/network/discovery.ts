import { networkInterfaces } from 'node:os'
import { isDeepStrictEqual } from 'node:util'
import multicastDns from 'multicast-dns'
import { newId } from '#core-model/ids'
import { RpcError } from '#rpc/errors'
import type { Params } from '#rpc/methods'
import type { JsonRpcPeer } from '#rpc/peer'
import type { DiscoveryDevice } from '#rpc/types'
import type { Area } from '../area.ts'
import { networkError } from '../connect-errors.ts'
import { Announcements } from './announcements.ts'

const SCAN_MS = 10_000
/** Packets get lost, so the queries are repeated after this time, and then with the interval doubled each time. */
const FIRST_REPEAT_MS = 1000
/** Answers that arrive within this time are reported together. */
const GATHER_MS = 50
/** This many fit into one packet of an ordinary network. */
const QUESTIONS_A_PACKET = 16

type Outcome = Omit<Params<'discovery.done'>, 'scanId'>

export function discovery(app: JsonRpcPeer): Area {
  let scan: Scan | undefined
  return {
    capabilities: ['discovery'],
    methods: {
      'discovery.start'({ timeoutMs = SCAN_MS }) {
        scan?.end({ reason: 'stopped' })
        scan = new Scan(app, timeoutMs)
        return { scanId: scan.scanId }
      },
      'discovery.stop'({ scanId }) {
        if (scan?.scanId !== scanId || scan.hasEnded) throw new RpcError('NOT_FOUND', 'The search has ended')
        scan.end({ reason: 'stopped' })
      },
    },
  }
}

/** One search of the local networks by multicast DNS. */
class Scan {
  readonly scanId = newId()
  hasEnded = false
  readonly #app: JsonRpcPeer
  readonly #announcements = new Announcements()
  readonly #reported = new Map<string, DiscoveryDevice>()
  readonly #asked = new Set<string>()
  /** One socket for each network interface: a packet leaves through one only. */
  readonly #sockets = ownAddresses().map((address) => multicastDns({ interface: address, bind: '0.0.0.0' }))
  readonly #timers: Partial<Record<'end' | 'repeat' | 'gather', NodeJS.Timeout>> = {}

  constructor(app: JsonRpcPeer, timeoutMs: number) {
    this.#app = app
    for (const socket of this.#sockets) {
      socket.on('error', (error) => this.end({ reason: 'error', error: networkError(error, 'mDNS').toData() }))
      socket.on('response', ({ answers, additionals }) => {
        for (const record of [...answers, ...additionals]) this.#announcements.add(record)
        this.#timers.gather ??= setTimeout(() => this.#report(), GATHER_MS)
      })
    }
    this.#timers.end = setTimeout(() => this.end({ reason: 'timeout' }), timeoutMs)
    this.#askAll(FIRST_REPEAT_MS)
  }

  end(outcome: Outcome): void {
    if (this.hasEnded) return
    this.hasEnded = true
    for (const timer of Object.values(this.#timers)) clearTimeout(timer)
    for (const socket of this.#sockets) socket.removeAllListeners('response').destroy()
    this.#app.notify('discovery.done', { scanId: this.scanId, ...outcome })
  }

  #askAll(againMs: number): void {
    this.#asked.clear()
    this.#askNew()
    this.#timers.repeat = setTimeout(() => this.#askAll(2 * againMs), againMs)
  }

  #askNew(): void {
    const questions = this.#announcements.questions().filter(({ type, name }) => {
      const key = `${type} ${name}`
      return !this.#asked.has(key) && this.#asked.add(key)
    })
    while (questions.length > 0) {
      const some = questions.splice(0, QUESTIONS_A_PACKET)
      for (const socket of this.#sockets) socket.query(some)
    }
  }

  #report(): void {
    this.#timers.gather = undefined
    for (const device of this.#announcements.devices()) {
      const key = device.host.toLowerCase()
      if (isDeepStrictEqual(this.#reported.get(key), device)) continue
      this.#reported.set(key, device)
      this.#app.notify('discovery.found', { scanId: this.scanId, device })
    }
    this.#askNew()
  }
}

/** One address for each network that this computer is in, or the loopback address if there is none. */
function ownAddresses(): string[] {
  const addresses = Object.values(networkInterfaces()).flatMap(
    (entries) => entries?.find(({ family, internal }) => family === 'IPv4' && !internal)?.address ?? [],
  )
  return addresses.length > 0 ? addresses : ['127.0.0.1']
}
