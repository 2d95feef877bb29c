import type { Handlers } from '../handler.ts'

export const liveHandlers = {
  'ws.ticket': ({ socketTickets }, { session }) => socketTickets.issue(session),
} satisfies Handlers
