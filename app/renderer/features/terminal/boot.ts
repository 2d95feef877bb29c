import { messageOf } from '#core-model/errors'
import { createLogger } from '#core-model/logger'
import { invoke } from '../../bridge.ts'
import { isAppBlocked, onAppUnblocked } from '../../state/lock.ts'
import { loadSettings } from '../../state/settings.ts'
import { stopAll } from '../../state/subscriptions.ts'
import { followHostTitles, syncHostTitles } from './host-titles.ts'
import { restoreLastSession, startAutoSave } from './last-session.ts'

const logger = createLogger('terminal-feature')

/** Restores the last session once the window is unlocked, and keeps it saved. Returns the function that stops it. */
export function bootTerminalFeature(): () => void {
  const unlocked = Promise.withResolvers<void>()
  // Subscribed first, because the unlock may happen between the request and its answer.
  const stops = [followHostTitles(), onAppUnblocked(unlocked.resolve)]
  let isStopped = false

  async function start(): Promise<void> {
    // An error counts as unlocked.
    const status = await invoke('lock.status').catch(() => null)
    if (status?.locked || isAppBlocked()) await unlocked.promise
    await loadSettings()
    if (isStopped) return
    await restoreLastSession()
      .then(syncHostTitles)
      .catch((error: unknown) => logger.warn('last session restore failed', { error: messageOf(error) }))
    if (!isStopped) stops.push(startAutoSave())
  }

  void start()
  return () => {
    isStopped = true
    stopAll(...stops)()
  }
}
