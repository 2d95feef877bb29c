import { z } from 'zod'
import { createLogger } from '#core-model/logger'
import { NOTIFICATION_LIST_MAX } from '#core-model/notifications/notification-kinds'
import { TaskQueue } from '#core-model/task-queue'
import type { NotificationInput } from '#sessions/notifications/service'
import type { SessionDeps } from '#sessions/connect/ports'
import { profileDeps } from '../container/session-deps.ts'
import type { ProfileContext } from '../context/context.ts'

const logger = createLogger('container')
const META_KEY = 'runs.cutShort'

const UnendedRun = z.object({
  name: z.string(),
  /** Where it has begun. */
  begun: z.array(z.string()),
  /** Where it has yet to begin. */
  waiting: z.array(z.string()),
})
export type UnendedRun = z.infer<typeof UnendedRun>

type Meta = Pick<SessionDeps['meta'], 'get' | 'set'>

/** Notes what runs for the person, so that the next start can tell what a crash or a logout has cut short. */
export class RunNotes {
  readonly #context: ProfileContext
  readonly #writes = new TaskQueue()
  readonly #sources: (() => UnendedRun[])[] = []
  #noted = '[]'

  constructor(context: ProfileContext) {
    this.#context = context
    context.onClose('services', () => this.#writes.settled())
  }

  /** `update` is to be called whenever the answer changes. */
  add(unended: () => UnendedRun[]): void {
    this.#sources.push(unended)
  }

  update(): void {
    // Closing cancels what runs, which must not count as its end.
    if (this.#context.isClosed) return
    const runs = this.#sources.flatMap((unended) => unended())
    const text = JSON.stringify(runs)
    if (text === this.#noted) return
    this.#noted = text
    this.#writes
      // A snippet changes this for sixty terminals at once.
      .run(async () => {
        if (text === this.#noted) await profileDeps(() => this.#context.app).meta.set(META_KEY, runs)
      })
      .catch((error: unknown) => logger.warn('noting what runs failed', { error }))
  }
}

/** One for each run that the last session of the application did not finish. Each is told once. */
export async function cutShortRuns(meta: Meta): Promise<NotificationInput[]> {
  const runs = z
    .array(UnendedRun)
    .catch([])
    .parse(await meta.get(META_KEY))
  if (runs.length > 0) await meta.set(META_KEY, [])
  return runs.map(({ name, begun, waiting }) => ({
    kind: 'app.cutShort',
    params: { name, host: begun.join(', '), detail: waiting.join(', ') },
    bodyMax: NOTIFICATION_LIST_MAX,
  }))
}
