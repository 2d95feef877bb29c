/*
 * Turns the events of a log into text away from the window's own thread, and answers each request
 * with one string.
 */
import { logToText } from '#core-model/terminal/log-text'
import type { LogEvent } from '#core-model/terminal/session-log'

export interface LogTextRequest {
  events: LogEvent[]
  charset: string
  fullScreenNote: string
}

addEventListener('message', ({ data: { events, charset, fullScreenNote } }: MessageEvent<LogTextRequest>) =>
  postMessage(logToText(events, charset, fullScreenNote)),
)
