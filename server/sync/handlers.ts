/*
 * Joins the endpoint names for vaults, syncing and session logs to their functions; `satisfies`
 * checks the table but keeps each entry's own type.
 */
import type { Handlers } from '../handler.ts'
import { deleteLog, getChunk, putChunk } from './logs.ts'
import { pull } from './pull.ts'
import { push } from './push.ts'
import { listVaults, updateVault } from './vaults.ts'

export const syncHandlers = {
  'vaults.list': listVaults,
  'vaults.update': updateVault,
  'sync.pull': pull,
  'sync.push': push,
  'logs.chunks.put': putChunk,
  'logs.chunks.get': getChunk,
  'logs.delete': deleteLog,
} satisfies Handlers
