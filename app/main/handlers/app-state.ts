import type { AppContainer } from '../container/container.ts'
import type { Router } from '../ipc/router.ts'
import { rendererSettings, restoreAiProvider } from '../ipc/secret-mask.ts'

/** What the application remembers of itself. */
export function registerAppStateHandlers(router: Router, container: AppContainer): void {
  router.handle('settings.get', () => rendererSettings(container.app.settings.get()))
  router.handle('settings.set', async ({ patch }) => {
    const { settings } = container.app
    return rendererSettings(await settings.set(restoreAiProvider(patch, settings.get())))
  })
  router.handle('workspace.saveLastSession', async ({ layout }) => {
    await container.app.settings.setInternal({ lastSession: layout })
  })
  router.handle('workspace.loadLastSession', () => container.app.settings.get().lastSession)
  router.handle('clipboard.writeSecret', ({ text }) => container.app.clipboard.writeSecret(text, { from: 'none' }))
}
