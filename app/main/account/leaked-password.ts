import type { EventPayload } from '#contract/ipc/messages'
import { createLogger } from '#core-model/logger'
import { checkPasswordLeaked } from '#crypto/leaked'
import type { ProfileContext } from '../context/context.ts'

const logger = createLogger('container')

/** Warns in every window when a newly chosen password is in a known leak. Runs in the background. */
export function checkNewPassword(
  { app, options }: ProfileContext,
  password: string,
  context: EventPayload<'security.passwordLeaked'>['context'],
): void {
  const enabled = app.settings.get()['security.leakedPasswordCheck']
  void checkPasswordLeaked(password, { enabled, fetch: options.fetch }).then((result) => {
    if (result.status === 'leaked') options.events.emit('security.passwordLeaked', { context, count: result.count })
    if (result.status === 'unavailable') logger.warn('leaked-password check failed', { error: result.error })
  })
}
