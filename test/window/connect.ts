import type { ConnectPlan, ConnectProgress } from '#core-model/connect/connect-progress'
import { type ConnectEvent, reduceConnect } from '#core-model/connect/connect-reducer'

type Unstamped<Event> = Event extends unknown ? Omit<Event, 'at'> & { at?: number } : never
export type UntimedEvent = Unstamped<ConnectEvent>

/** A plan to connect to the last host, with the others as jump hosts. */
export const planThrough = (...labels: string[]): ConnectPlan => ({
  hops: labels.map((label) => ({ label, address: `${label}.example`, port: 2222, username: 'ada' })),
})

/** The progress of session "s1" after these events, as the main process would send it. It starts now. */
export function progressOf(plan: ConnectPlan, ...events: UntimedEvent[]): ConnectProgress {
  const label = plan.hops.at(-1)!.label
  return progressAfter(
    undefined,
    { type: 'begin', id: 's1', protocol: 'ssh', label },
    { type: 'plan', plan },
    ...events,
  )
}

export function progressAfter(progress: ConnectProgress | undefined, ...events: UntimedEvent[]): ConnectProgress {
  return events.reduce((record, event) => reduceConnect(record, { at: Date.now(), ...event }), progress)!
}

export const failing = (kind: string): UntimedEvent => ({ type: 'failed', error: { kind, message: 'as reported' } })
