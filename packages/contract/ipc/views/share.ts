import { z } from 'zod'
import { boundedText } from '#core-model/text/bounded-text'
import { SessionId, terminalSize } from '../conventions.ts'

export const ShareId = boundedText(128).min(1)

export const ShareParticipant = z.object({
  userId: z.string().min(1),
  name: z.string(),
  /** The email address of their account, if the relay reports it. */
  email: z.string().optional(),
})
export type ShareParticipant = z.infer<typeof ShareParticipant>

/** A shared terminal session, as its host or a guest sees it. */
export const ShareStateView = z.object({
  shareId: ShareId,
  role: z.enum(['host', 'guest']),
  participants: z.array(ShareParticipant),
  /** The user who may type; empty until the relay has reported one. */
  controller: z.string(),
  hasControl: z.boolean(),
  ended: z.boolean(),
  /** Whether the session ended because its time was up. */
  expired: z.boolean().optional(),
  /** Whether the connection to the server broke, which ends the session for a guest, or for all if it was the host's. */
  lost: z.boolean().optional(),
  /** The terminal's size, if another window determines it. */
  size: z.object(terminalSize).optional(),
  /** The guest's pane. */
  paneId: z.string().optional(),
  /** Guests can only watch. */
  readOnly: z.boolean().optional(),
  /** Only set for a guest: the host has locked the application, and nobody can type. */
  hostLocked: z.boolean().optional(),
  // The remaining fields are only set for the host.
  sessionId: SessionId.optional(),
  /** They see nothing until the host admits them. */
  waiting: z.array(ShareParticipant).optional(),
  expiresAt: z.number().optional(),
})
export type ShareStateView = z.infer<typeof ShareStateView>
