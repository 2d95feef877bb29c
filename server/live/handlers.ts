import type { Handlers } from '../handler.ts'

export const liveHandlers = {} satisfies Handlers
