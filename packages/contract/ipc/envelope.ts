/** What a window sees of a failure: everything it shows comes from these three. */
export interface IpcErrorData {
  code: string
  message: string
  details?: unknown
}

/** The answer of every request. */
export type IpcResult = { ok: true; value?: unknown } | { ok: false; error: IpcErrorData }
