/** Exit statuses, for scripts. */
export const FAILED = 1
export const WRONG_USAGE = 2
export const NOT_ANSWERED = 3

/** An error with a message for the person who runs the command. */
export class Failure extends Error {
  /**
   * @param {number} status
   * @param {string} message
   */
  constructor(status, message) {
    super(message)
    this.status = status
  }
}

/** @param {unknown} error */
export const messageOf = (error) => (error instanceof Error ? error.message : String(error))
