import type { Handlers } from '../handler.ts'

export const chainHandlers = {} satisfies Handlers
