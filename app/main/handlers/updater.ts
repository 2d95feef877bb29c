/*
 * Offers the update check to the windows and hands the same function to the notifications, so both
 * use the same settings and feed state.
 */
import { VERSION } from '#core-model/version'
import type { AppContainer } from '../container/container.ts'
import type { Router } from '../ipc/router.ts'
import type { ShellDeps } from './shell-deps.ts'
import { UPDATE_PUBLIC_KEY } from '../shell/launch.ts'
import { checkForUpdate } from '../updater/check.ts'

export function registerUpdaterHandlers(router: Router, container: AppContainer, shell: ShellDeps): void {
  const check = () => {
    // Read at each check, so a changed feed address or switch applies from the next one.
    const settings = container.app.settings.get()
    return checkForUpdate({
      enabled: settings['updater.enabled'],
      feedUrl: settings['updater.feedUrl'],
      currentVersion: VERSION,
      fetch: container.options.fetch,
      publicKey: UPDATE_PUBLIC_KEY,
      state: shell.updateFeedState,
      errorText: (error) => container.options.language.errorText(error),
    })
  }
  router.handle('updater.check', check)
  container.notifications.checkUpdate = check
}
