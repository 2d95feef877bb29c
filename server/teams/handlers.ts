import type { Handlers } from '../handler.ts'

export const teamHandlers = {} satisfies Handlers
