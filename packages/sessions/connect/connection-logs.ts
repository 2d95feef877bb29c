import type { ConnLogEntry } from '#contract/ipc/views/sessions'
import type { Params } from '#rpc/methods'
import { keepNewest } from '../keep-newest.ts'

export const LOG_MAX_ENTRIES = 2000
export const LOG_MAX_CONNS = 64

/**
 * The core's messages about the latest connections. Logs are kept after a connection has ended, because they explain
 * why it failed.
 */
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
