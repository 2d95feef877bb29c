import type { ConnLogEntry } from '#contract/ipc/views/sessions'
import type { Params } from '#rpc/methods'
import { keepNewest } from '../keep-newest.ts'

export const LOG_MAX_ENTRIES = 2000
export const LOG_MAX_CONNS = 64

/** What the core said of the newest connections. A log outlives its connection: it tells why that failed. */
export class ConnectionLogs {
  readonly #logs = new Map<string, ConnLogEntry[]>()

  append({ connId, ...entry }: Params<'conn.log'>): void {
    const entries = this.#logs.get(connId) ?? []
    keepNewest(this.#logs.set(connId, entries), LOG_MAX_CONNS)
    if (entries.push(entry) > LOG_MAX_ENTRIES) entries.shift()
  }

  read(connIds: Iterable<string>): ConnLogEntry[] {
    return [...connIds].flatMap((connId) => this.#logs.get(connId) ?? []).sort((a, b) => a.ts - b.ts)
  }
}
