import { z } from 'zod'
import { boundedText } from '#core-model/text/bounded-text'

const userId = z.string().min(1)
const person = { userId, name: z.string() }
const email = boundedText(320).min(1).optional()

/** The close codes of the relay's sockets. */
export const RELAY_CLOSE = { ended: 4000, refused: 4003, expired: 4010 } as const

/** Includes those who wait to be admitted. */
export const RELAY_MAX_GUESTS = 100

/** The messages between the participants of a shared session. The server cannot decrypt `data`. */
export const RelayMessage = z.discriminatedUnion('t', [
  z.object({
    t: z.literal('frame'),
    seq: z.int().min(0),
    from: userId,
    epoch: boundedText(64).min(1),
    data: z.string(),
  }),
  z.object({ t: z.literal('join'), ...person, email }),
  z.object({ t: z.literal('leave'), ...person }),
  z.object({ t: z.literal('control-request'), userId }),
  z.object({ t: z.literal('control-grant'), userId }),
  z.object({ t: z.literal('control-release'), userId }),
  z.object({ t: z.literal('admit-request'), ...person, email }),
  z.object({ t: z.literal('admit'), userId }),
  z.object({ t: z.literal('deny'), userId }),
  z.object({ t: z.literal('end') }),
])
export type RelayMessage = z.infer<typeof RelayMessage>
