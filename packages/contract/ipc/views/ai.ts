import { z } from 'zod'
import { SECRET_KINDS } from '#core-model/ai/secret-patterns'
import { UInt } from '../conventions.ts'

/** A text as it would be sent, with the positions of removed secrets. */
const AiRedactedTextView = z.object({
  text: z.string(),
  spans: z.array(
    z.object({
      start: UInt,
      end: UInt,
      kind: z.enum(SECRET_KINDS),
    }),
  ),
})
export type AiRedactedTextView = z.infer<typeof AiRedactedTextView>

export const AiPreviewView = z.object({
  prompt: AiRedactedTextView,
  selectedText: AiRedactedTextView.optional(),
  context: AiRedactedTextView.optional(),
  /** The number of removed secrets. */
  hidden: UInt,
  /** Whether the person wants to see the request before it is sent. */
  confirm: z.boolean(),
  /** Allows exactly this request to be sent, once. */
  nonce: z.string(),
})
export type AiPreviewView = z.infer<typeof AiPreviewView>

export const AiTestView = z.object({
  status: z.enum([
    'not-configured',
    'ok',
    'ok-unlisted',
    'no-model',
    'model-missing',
    'unauthorized',
    'unreachable',
    'timeout',
    'not-ai',
    'failed',
  ]),
  models: z.array(z.string()),
  url: z.string(),
  detail: z.string().optional(),
  hint: z.enum(['loopback', 'wsl-loopback']).optional(),
})
export type AiTestView = z.infer<typeof AiTestView>
