import { z } from 'zod'
import { boundedText } from '#core-model/text/bounded-text'
import { SessionId, terminalSize } from '../conventions.ts'

export const ShareId = boundedText(128).min(1)

export const ShareParticipant = z.object({
  userId: z.string().min(1),
  name: z.string(),
  /** Of their account, when the relay tells it. */
  email: z.string().optional(),
})
export type ShareParticipant = z.infer<typeof ShareParticipant>

/** A shared terminal session, as its host or one guest sees it. */
export const ShareStateView = z.object({
  shareId: ShareId,
  role: z.enum(['host', 'guest']),
  participants: z.array(ShareParticipant),
  /** Who may type; empty until the relay names somebody. */
  controller: z.string(),
  hasControl: z.boolean(),
  ended: z.boolean(),
  /** Its time was up. */
  expired: z.boolean().optional(),
  /** The terminal's, as far as this window's own does not decide it. */
  size: z.object(terminalSize).optional(),
  /** The guest's pane. */
  paneId: z.string().optional(),
  // The rest is the host's.
  sessionId: SessionId.optional(),
  /** They see nothing until the host lets them in. */
  waiting: z.array(ShareParticipant).optional(),
  expiresAt: z.number().optional(),
  readOnly: z.boolean().optional(),
})
export type ShareStateView = z.infer<typeof ShareStateView>
