/** Why a change is not allowed: the violated rule, and the position in the statement. */
export interface Refusal {
  rule: string
  path: string
  message: string
}

class Refused extends Error {
  readonly refusal: Refusal

  constructor(refusal: Refusal) {
    super(refusal.message)
    this.refusal = refusal
  }
}

export function refuse(rule: string, path: string, message: string): never {
  throw new Refused({ rule, path, message })
}

/** Returns the first refusal, which ends the check. Other errors are passed on. */
export function refusalOf(rules: () => void): Refusal | null {
  try {
    rules()
    return null
  } catch (error) {
    if (error instanceof Refused) return error.refusal
    throw error
  }
}
