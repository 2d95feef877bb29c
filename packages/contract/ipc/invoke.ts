import type { z } from 'zod'
import type { InvokeChannel } from './channels.ts'
import type { InvokeTable } from './conventions.ts'
import { appStateInvokes } from './invoke/app-state.ts'
import { dataInvokes } from './invoke/data.ts'
import { entityInvokes } from './invoke/entities.ts'
import { fileInvokes } from './invoke/files.ts'
import { fleetInvokes } from './invoke/fleet.ts'
import { forwardInvokes } from './invoke/forwards.ts'
import { keyInvokes } from './invoke/keys.ts'
import { probeInvokes } from './invoke/probes.ts'
import { sessionInvokes } from './invoke/session.ts'

/** The schemas of every request: what a handler is given, and what may leave it. */
export const invokeContract: InvokeTable = {
  ...appStateInvokes,
  ...dataInvokes,
  ...entityInvokes,
  ...fileInvokes,
  ...fleetInvokes,
  ...forwardInvokes,
  ...keyInvokes,
  ...probeInvokes,
  ...sessionInvokes,
}

type InvokeContract = typeof appStateInvokes &
  typeof dataInvokes &
  typeof entityInvokes &
  typeof fileInvokes &
  typeof fleetInvokes &
  typeof forwardInvokes &
  typeof keyInvokes &
  typeof probeInvokes &
  typeof sessionInvokes

export type ServedChannel = keyof InvokeContract & InvokeChannel
/** What a window sends, what the handler gets, what the handler gives, what the window gets. */
export type InvokePayload<C extends ServedChannel> = z.input<InvokeContract[C]['in']>
export type InvokeInput<C extends ServedChannel> = z.output<InvokeContract[C]['in']>
export type InvokeResult<C extends ServedChannel> = z.input<InvokeContract[C]['out']>
export type InvokeAnswer<C extends ServedChannel> = z.output<InvokeContract[C]['out']>
