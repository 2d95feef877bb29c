/*
 * Refuses a change whose body would be too large for its signer. The decoder cap has no
 * exceptions, while the lower caps spare changes that do not grow the body, checkpoints,
 * superseding statements and safety-only changes.
 */
import { TEAM_STATEMENT_DECODER_CAP } from '../statements/codec.ts'
import type { Change } from './change.ts'
import { refuse } from './refusal.ts'
import { isSafetyOnly } from './safety-only.ts'

export const SIGNING_CAP = 384 * 1024
/**
 * Rounded down to whole bytes: 353894 of 393216.
 */
export const NON_OWNER_GROWTH_CAP = Math.floor(SIGNING_CAP * 0.9)

/** Limits how much the body may grow. Removals and stricter values remain possible if it is full. */
export function checkSize({ prev, next, context: { bytes }, isOwnerish }: Change): void {
  if (!bytes) return
  if (bytes.next > TEAM_STATEMENT_DECODER_CAP) refuse('size', 'body', 'Above the decoder cap')
  const cap = isOwnerish ? SIGNING_CAP : NON_OWNER_GROWTH_CAP
  if (bytes.next <= Math.max(bytes.prev, cap) || next.checkpoint || next.supersedes || isSafetyOnly(prev, next)) return
  const message = isOwnerish ? 'Above the signing cap' : 'A non-owner grows the body only up to 90% of the signing cap'
  refuse('size', 'body', message)
}
