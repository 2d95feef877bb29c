import { z } from 'zod'
import { boundedText } from '#core-model/text/bounded-text'
import { SecondFactor } from './account.ts'
import type { RouteTable } from './route.ts'
import { B64U, Empty, EpochMs, TextNumber } from './values.ts'

export const SignInFactor = z.enum(['password', 'totp', 'recovery', 'passkey', 'sso', 'saml'])
export type SignInFactor = z.infer<typeof SignInFactor>

export const GetSessionResponse = z.object({
  factor: SignInFactor.nullable(),
  /** Whether a second factor was proven in this session. Older servers do not say so. */
  hasSecondFactor: z.boolean().optional(),
  scope: z.literal('full'),
  /** Until this time, sensitive changes need no further proof of the person's identity. */
  stepUpUntil: EpochMs.nullable(),
})
export type GetSessionResponse = z.infer<typeof GetSessionResponse>

const StepUpBody = SecondFactor.extend({
  authKey: B64U.optional(),
  passkeyTicket: z.string().min(1).optional(),
}).refine(
  ({ authKey, passkeyTicket }) => (authKey === undefined) !== (passkeyTicket === undefined),
  'exactly one of authKey and passkeyTicket',
)

const AI_PROMPT_MAX = 8192
const AiText = boundedText(AI_PROMPT_MAX)
const AiPlatform = boundedText(64)

export const AiCompleteBody = z.object({
  /** The server has different instructions for each kind. */
  kind: z.enum(['command', 'snippet', 'ask']),
  prompt: AiText.min(1),
  context: AiText.optional(),
  os: AiPlatform.optional(),
  shell: AiPlatform.optional(),
})
export type AiCompleteBody = z.infer<typeof AiCompleteBody>

/** A socket is opened with a ticket. Servers without tickets accept the session token. */
const WsAuthQuery = z.object({ ticket: z.string().optional(), token: z.string().optional() })

export const sessionRoutes = {
  'auth.session.get': { method: 'GET', path: '/auth/session', auth: 'user', response: GetSessionResponse },
  'auth.stepUp': {
    method: 'POST',
    path: '/auth/step-up',
    auth: 'user',
    body: StepUpBody,
    response: z.object({ until: EpochMs }),
  },
  'ai.complete': {
    method: 'POST',
    path: '/ai/complete',
    auth: 'user',
    body: AiCompleteBody,
    response: z.object({ text: z.string(), truncated: z.boolean().optional() }),
  },
  'ws.ticket': {
    method: 'POST',
    path: '/ws/ticket',
    auth: 'user',
    body: Empty,
    response: z.object({ ticket: z.string(), expiresAt: z.int() }),
  },
  'ws.connect': { method: 'WS', path: '/ws', auth: 'user', query: WsAuthQuery },
  'ws.relay': {
    method: 'WS',
    path: '/relay/:sessionId',
    auth: 'user',
    params: z.object({ sessionId: z.string() }),
    query: WsAuthQuery.extend({
      role: z.enum(['host', 'guest']).optional(),
      /** The time at which the shared session ends. */
      expires: TextNumber.min(1).optional(),
      readOnly: z.enum(['0', '1']).optional(),
    }),
  },
} as const satisfies RouteTable
