import { z } from 'zod'
import { SessionOpenRequest } from '#core-model/session-request'
import { type InvokeTable, Nothing, SessionId } from '../conventions.ts'

const TerminalSide = z.int().min(1).max(10_000)

export const sessionInvokes = {
  'session.open': { in: SessionOpenRequest, out: z.object({ sessionId: SessionId }) },
  'session.resize': { in: z.object({ sessionId: SessionId, cols: TerminalSide, rows: TerminalSide }), out: Nothing },
  'session.close': { in: z.object({ sessionId: SessionId }), out: Nothing },
} satisfies InvokeTable
