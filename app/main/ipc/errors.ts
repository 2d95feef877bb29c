import type { IpcErrorData } from '#contract/ipc/envelope'
import { VelmarchError } from '#core-model/errors'

/** Any thrown value as a window may see it. Codes of the core, of the crypto layer and of the system are kept. */
export function toIpcError(thrown: unknown): IpcErrorData {
  if (thrown instanceof VelmarchError) return thrown.toJSON()
  if (!(thrown instanceof Error)) return { code: 'INTERNAL', message: String(thrown) }
  const { code, details } = thrown as Error & { code?: unknown; details?: unknown }
  if (typeof code !== 'string' || !/^[A-Z][A-Z0-9_]*$/.test(code)) return { code: 'INTERNAL', message: thrown.message }
  return { code, message: thrown.message, ...(details !== undefined && { details }) }
}
