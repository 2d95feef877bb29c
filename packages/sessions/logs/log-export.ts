import { Worker } from 'node:worker_threads'
import type { SessionLog } from '#core-model/terminal/session-log'

type LogFormat = 'txt' | 'cast'

export interface LogExport {
  log: SessionLog
  chunks: readonly Uint8Array[]
  format: LogFormat
}

/** Creates the exported file of a log. Runs in a worker, because ten megabytes take half a second. */
export async function exportLog(log: LogExport): Promise<Uint8Array> {
  const worker = new Worker(new URL('./log-export-worker.ts', import.meta.url), { workerData: log })
  const { promise, resolve, reject } = Promise.withResolvers<Uint8Array>()
  worker.once('message', resolve)
  worker.once('error', reject)
  return promise
}
