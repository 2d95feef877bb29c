import { z } from 'zod'

export const EpochMs = z.int().min(0)
export const B64U = z.string().regex(/^[A-Za-z0-9_-]*$/, 'must be base64url without padding')
export const Email = z.email()
/** Of people and teams. */
export const DisplayName = z.string().min(1).max(256)
