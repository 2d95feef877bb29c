import { z } from 'zod'
import { boundedText } from '#core-model/text/bounded-text'

export const EpochMs = z.int().min(0)
export const B64U = z.string().regex(/^[A-Za-z0-9_-]*$/, 'must be base64url without padding')
export const Email = z.email()
/** Of people and teams. */
export const DisplayName = boundedText(256).min(1)
