import type { SendPayload } from '#contract/ipc/messages'
import type { LockState } from '#core-model/settings/lock-state'
import { type LogRecord, setLogSink } from '#core-model/logger'
import { sanitizeLogAttrs, sanitizeLogText } from '#core-model/redaction'
import { send } from './bridge.ts'
import { useLockState } from './state/lock.ts'

type SentRecord = SendPayload<'log.write'>['records'][number]

/** The most that one message may contain. */
const HELD_MAX = 50

/** Sends the page's log to the main process. That drops all messages while locked, so records wait for the unlock. */
export function installAppLog(): () => void {
  let held: SentRecord[] = []

  function flush(status: LockState | null): void {
    if (status?.locked !== false || held.length === 0) return
    const records = held
    held = []
    try {
      send('log.write', { records })
    } catch {
      // There is nowhere left to report this.
    }
  }

  const previous = setLogSink((record) => {
    previous(record)
    held = [...held, toSent(record)].slice(-HELD_MAX)
    flush(useLockState.getState().status)
  })
  const stop = useLockState.subscribe(({ status }) => flush(status))
  return () => {
    stop()
    setLogSink(previous)
  }
}

function toSent({ ts, level, name, msg, attrs }: LogRecord): SentRecord {
  const record = { ts, level, name: name.slice(0, 80), msg: sanitizeLogText(msg).slice(0, 4000) }
  if (attrs === undefined) return record
  try {
    return { ...record, attrs: JSON.parse(JSON.stringify(sanitizeLogAttrs(attrs))) }
  } catch {
    return { ...record, attrs: '[unserializable]' }
  }
}
