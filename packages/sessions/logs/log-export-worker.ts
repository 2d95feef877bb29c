import { parentPort, workerData } from 'node:worker_threads'
import { decodeLogEvents, logToText } from '#core-model/terminal/log-text'
import type { LogEvent, SessionLog } from '#core-model/terminal/session-log'
import { encodeCastEvent, encodeCastHeader } from '../recordings/asciicast-writer.ts'
import { eventsIn } from './log-events.ts'
import type { LogExport } from './log-export.ts'

const { log, chunks, format } = workerData as LogExport
const events = chunks.flatMap(eventsIn)
parentPort!.postMessage(Buffer.from(format === 'cast' ? logToCast(log, events) : logToText(events, log.charset)))

function logToCast({ cols, rows, startedAt, hostLabel, charset }: SessionLog, events: LogEvent[]): string {
  const lines = [encodeCastHeader({ cols, rows, startedAt, title: hostLabel, term: 'xterm-256color' })]
  for (const event of decodeLogEvents(events, charset)) lines.push(encodeCastEvent(...event))
  return lines.join('')
}
