import { z } from 'zod'
import { PromptRequestMessage, PromptRespondMessage } from '#core-model/prompts'
import type { EventChannel, SendChannel } from './channels.ts'
import { Bytes, SessionId, UInt } from './conventions.ts'
import { RpcErrorData } from '#rpc/types'
import { SessionState } from './views/sessions.ts'

/** What windows send without an answer. */
export const sendContract = {
  'session.write': z.object({ sessionIds: z.array(SessionId).min(1).max(16), data: z.string() }),
  'session.writeBytes': z.object({ sessionId: SessionId, data: Bytes }),
  'session.ack': z.object({ sessionId: SessionId, bytes: UInt }),
  'prompt.respond': PromptRespondMessage,
} satisfies Partial<Record<SendChannel, z.ZodType>>

/** What windows hear without asking. */
export const eventContract = {
  'session.data': z.object({ sessionId: SessionId, data: Bytes }),
  'session.state': z.object({
    sessionId: SessionId,
    state: SessionState,
    error: RpcErrorData.optional(),
    attempt: z.int().optional(),
    steady: z.boolean().optional(),
    endedAt: z.number().optional(),
    exitCode: z.int().optional(),
    cwd: z.string().optional(),
    title: z.string().optional(),
  }),
  'prompt.request': PromptRequestMessage,
} satisfies Partial<Record<EventChannel, z.ZodType>>

export type SendPayload<C extends keyof typeof sendContract> = z.output<(typeof sendContract)[C]>
export type EventPayload<C extends keyof typeof eventContract> = z.output<(typeof eventContract)[C]>
