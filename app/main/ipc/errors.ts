import type { IpcErrorData } from '#contract/ipc/envelope'
import { VelmarchError } from '#core-model/errors'

/**
 * Converts any thrown value to the form that windows get. Codes of the core, the crypto layer and the system are kept.
 */
export function toIpcError(thrown: unknown): IpcErrorData {
  if (thrown instanceof VelmarchError) return thrown.toJSON()
  if (!(thrown instanceof Error)) return { code: 'INTERNAL', message: String(thrown) }
  const {
    code,
    path,
    details = path && { path },
  } = thrown as Error & {
    code?: unknown
    path?: string
    details?: unknown
  }
  if (typeof code !== 'string' || !/^[A-Z][A-Z0-9_]*$/.test(code)) return { code: 'INTERNAL', message: thrown.message }
  return { code, message: thrown.message, ...(details !== undefined && { details }) }
}
