import { z } from 'zod'
import { Id } from './values.ts'

/** Of one person on one vault. */
export const PRESENCE_MAX_ENTITIES = 32
const entityIds = z.array(Id).max(PRESENCE_MAX_ENTITIES)

/** What the server says unasked. */
export const WsMessage = z.discriminatedUnion('type', [
  z.object({ type: z.literal('changed'), vaultIds: z.array(Id) }),
  /** Vaults, teams or their keys. */
  z.object({ type: z.literal('vaults-changed') }),
  z.object({ type: z.literal('device-revoked') }),
  z.object({ type: z.literal('ping') }),
  /** Who is active on what in one vault: everybody, each time. */
  z.object({ type: z.literal('presence'), vaultId: Id, users: z.array(z.object({ userId: Id, entityIds })) }),
])
export type WsMessage = z.infer<typeof WsMessage>

/** What a client says of itself: all that it is active on in a vault. */
export const ClientPresence = z.strictObject({ type: z.literal('presence'), vaultId: Id, entityIds })
export type ClientPresence = z.infer<typeof ClientPresence>
