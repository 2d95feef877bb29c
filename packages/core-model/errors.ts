/** The application's error type. Its code is preserved across processes and in windows. */
export class VelmarchError extends Error {
  readonly code: string
  declare readonly details?: unknown

  constructor(code: string, message?: string | null, details?: unknown) {
    super(message ?? code)
    this.name = 'VelmarchError'
    this.code = code
    // An explicit null is kept; only undefined omits the property.
    if (details !== undefined) this.details = details
  }

  toJSON(): { code: string; message: string; details?: unknown } {
    const { code, message } = this
    return 'details' in this ? { code, message, details: this.details } : { code, message }
  }
}

export const CoreModelErrorCode = { VALIDATION: 'VALIDATION' } as const

export function isVelmarchError(error: unknown, code?: string): error is VelmarchError {
  return error instanceof VelmarchError && (code === undefined || error.code === code)
}

export function messageOf(error: unknown): string {
  return error instanceof Error ? error.message : String(error)
}
