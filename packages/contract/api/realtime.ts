import { z } from 'zod'
import { Id } from './values.ts'

/** The limit for one person in one vault. */
export const PRESENCE_MAX_ENTITIES = 32
const entityIds = z.array(Id).max(PRESENCE_MAX_ENTITIES)

/** Notifications of the server. */
export const WsMessage = z.discriminatedUnion('type', [
  z.object({ type: z.literal('changed'), vaultIds: z.array(Id) }),
  /** The list of vaults, teams or their keys has changed. */
  z.object({ type: z.literal('vaults-changed') }),
  z.object({ type: z.literal('device-revoked') }),
  z.object({ type: z.literal('ping') }),
  /** All people who are active in a vault, and on which items. */
  z.object({ type: z.literal('presence'), vaultId: Id, users: z.array(z.object({ userId: Id, entityIds })) }),
])
export type WsMessage = z.infer<typeof WsMessage>

/** All items of a vault that the client is active on. */
export const ClientPresence = z.strictObject({ type: z.literal('presence'), vaultId: Id, entityIds })
export type ClientPresence = z.infer<typeof ClientPresence>
