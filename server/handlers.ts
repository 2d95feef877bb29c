import { accountHandlers } from './accounts/handlers.ts'
import { aiHandlers } from './ai/handlers.ts'
import { chainHandlers } from './chain/handlers.ts'
import { flowHandlers } from './flows/handlers.ts'
import type { Handlers } from './handler.ts'
import { liveHandlers } from './live/handlers.ts'
import { syncHandlers } from './sync/handlers.ts'
import { teamHandlers } from './teams/handlers.ts'

export const handlers: Required<Handlers> = {
  ...accountHandlers,
  ...chainHandlers,
  ...flowHandlers,
  ...liveHandlers,
  ...aiHandlers,
  ...syncHandlers,
  ...teamHandlers,
}
