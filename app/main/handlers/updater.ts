import type { AppContainer } from '../container/container.ts'
import type { Router } from '../ipc/router.ts'
import type { ShellDeps } from './shell-deps.ts'
import { checkForUpdate } from '../updater/check.ts'

export function registerUpdaterHandlers(router: Router, container: AppContainer, shell: ShellDeps): void {
  const check = () => {
    const settings = container.app.settings.get()
    return checkForUpdate({
      enabled: settings['updater.enabled'],
      feedUrl: settings['updater.feedUrl'],
      currentVersion: shell.appVersion,
      fetch: container.options.fetch,
      publicKey: shell.updatePublicKey,
      state: shell.updateFeedState,
    })
  }
  router.handle('updater.check', check)
  container.notifications.checkUpdate = check
}
