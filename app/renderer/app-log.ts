import type { SendPayload } from '#contract/ipc/messages'
import type { LockState } from '#core-model/settings/lock-state'
import { type LogRecord, setLogSink } from '#core-model/logger'
import { sanitizeLogAttrs, sanitizeLogText } from '#core-model/redaction'
import { send } from './bridge.ts'
import { useLockState } from './state/lock.ts'

type SentRecord = SendPayload<'log.write'>['records'][number]

/** As many as one message may carry. */
const HELD_MAX = 50

/** Passes the page's log on to the main process, which drops every send under the lock: records wait until it is off. */
export function installAppLog(): () => void {
  let held: SentRecord[] = []

  function flush(status: LockState | null): void {
    if (status?.locked !== false || held.length === 0) return
    const records = held
    held = []
    try {
      send('log.write', { records })
    } catch {
      // There is nowhere left to say so.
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
