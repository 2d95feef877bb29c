import type { LogEvent } from '#core-model/terminal/session-log'
import { decodeLogText } from './log-text.ts'

export interface LogTextRequest {
  events: LogEvent[]
  charset: string
  fullScreenNote: string
}

addEventListener('message', ({ data: { events, charset, fullScreenNote } }: MessageEvent<LogTextRequest>) =>
  postMessage(decodeLogText(events, charset, fullScreenNote)),
)
