import { z } from 'zod'
import { LockState } from '#core-model/settings/lock-state'
import { SyncReport, SyncState } from '#core-model/account/sync-records'
import { type InvokeTable, Nothing, UInt } from '../conventions.ts'
import { AiPreviewView, AiTestView } from '../views/ai.ts'

const Question = z.object({ prompt: z.string(), selectedText: z.string().optional() })
const requestId = z.string().min(1)

export const syncLockAiInvokes = {
  'sync.now': { in: Nothing, out: SyncReport },
  'sync.status': { in: Nothing, out: SyncState },
  'sync.summary': {
    in: Nothing,
    out: z.object({
      serverUrl: z.string().nullable(),
      deviceName: z.string().nullable(),
      deviceCount: UInt.nullable(),
      items: UInt,
    }),
  },
  /** Applies the deletions that wait for the person, or sends the items to the server again. */
  'sync.resolveHeld': { in: z.object({ choice: z.enum(['keep', 'apply']) }), out: Nothing },

  'lock.status': { in: Nothing, out: LockState },
  /** After a wrong PIN, the returned state is still locked. */
  'lock.unlock': { in: z.object({ pin: z.string() }), out: LockState },
  'lock.setPin': { in: z.object({ pin: z.string().nullable(), currentPin: z.string().optional() }), out: LockState },
  'lock.lockNow': { in: Nothing, out: Nothing },

  'ai.preview': { in: Question, out: AiPreviewView },
  'ai.complete': {
    in: Question.extend({
      kind: z.enum(['command', 'snippet', 'ask']),
      requestId: requestId.optional(),
      /** The texts that the person saw in the preview. */
      previewed: Question.extend({ context: z.string().optional() }).optional(),
      previewNonce: z.string(),
    }),
    out: z.object({
      text: z.string(),
      /** Only for explanations. */
      truncated: z.literal(true).optional(),
      /** Why the command may be destructive. */
      warning: z.string().optional(),
      /** A suggested name for the snippet. */
      name: z.string().optional(),
    }),
  },
  'ai.cancel': { in: z.object({ requestId }), out: Nothing },
  'ai.test': { in: Nothing, out: AiTestView },
} satisfies InvokeTable
