import { z } from 'zod'
import { EMAIL_RE } from '#core-model/account/email'
import { boundedText } from '#core-model/text/bounded-text'

/** In lower case, so that the server can compare ids as text. */
export const Id = z.uuid().toLowerCase()
export const EpochMs = z.int().min(0)
export const B64U = z.string().regex(/^[A-Za-z0-9_-]*$/, 'must be base64url without padding')
export const Email = z.email({ pattern: EMAIL_RE })
/** The name of a person or a team. */
export const DisplayName = boundedText(256).min(1)
export const Count = z.int().min(0)
export const Empty = z.object({})
export const OneId = z.object({ id: Id })

/** Numbers and booleans that are sent as text, in a path or a query. */
export const TextNumber = z.coerce.number<number>().int()
export const TextBoolean = z.union([z.boolean(), z.stringbool({ truthy: ['true'], falsy: ['false'] })])

/** How an account's keys are derived from its password. Clients decide themselves which parameters they accept. */
export const KdfParams = z.object({
  alg: z.literal('argon2id13'),
  salt: B64U,
  opslimit: z.int().min(1).max(16),
  memlimit: z
    .int()
    .min(8 * 1024 * 1024)
    .max(1024 * 1024 * 1024),
})
export type KdfParams = z.infer<typeof KdfParams>

/** The device that a session is opened for. */
export const DeviceInfo = z.object({ id: Id, name: DisplayName, platform: boundedText(64).min(1) })
export type DeviceInfo = z.infer<typeof DeviceInfo>

/** The body of every error response. */
export const ErrorBody = z.object({ code: z.string(), message: z.string(), details: z.unknown().optional() })
export type ErrorBody = z.infer<typeof ErrorBody>
