/*
 * Exports an empty handler table that is still checked against `Handlers`.
 */
import type { Handlers } from '../handler.ts'

export const mailHandlers = {} satisfies Handlers
