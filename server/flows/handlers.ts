import type { Handlers } from '../handler.ts'

export const flowHandlers = {} satisfies Handlers
