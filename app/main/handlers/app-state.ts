/*
 * Connects the channels for settings, the saved layout, the clipboard and the terminal background
 * to the services of the container. Settings leave through `rendererSettings` after a read and
 * after a change alike, so both answers have the same form. Layouts are saved and loaded by the id
 * of the sender.
 */
import type { AppContainer } from '../container/container.ts'
import { IMAGE_FILTER } from '../files/background.ts'
import type { Router } from '../ipc/router.ts'
import { rendererSettings, restoreAiProvider } from '../ipc/secret-mask.ts'
import type { ShellDeps } from './shell-deps.ts'

/** State of the application itself, such as its settings and layout. */
export function registerAppStateHandlers(router: Router, container: AppContainer, shell: ShellDeps): void {
  router.handle('settings.get', () => rendererSettings(container.app.settings.get()))
  router.handle('settings.set', async ({ patch }) => {
    const { settings } = container.app
    // The current settings are read before the patch is stored, so `restoreAiProvider` still sees
    // the old provider.
    return rendererSettings(await settings.set(restoreAiProvider(patch, settings.get())))
  })
  router.handle('workspace.saveLastSession', ({ layout }, { senderId }) => container.openTabs.save(senderId, layout))
  router.handle('workspace.loadLastSession', (_, { senderId }) => container.openTabs.load(senderId))
  router.handle('clipboard.writeSecret', ({ text }) => container.app.clipboard.writeSecret(text, { from: 'none' }))

  const { terminalBackground } = container.files
  router.handle('terminalBackground.choose', async (_, { senderId }) => {
    // A dialog that was closed without a choice gives no path, which is answered as a status and
    // not as an error.
    const [path] = (await shell.showOpenDialog(senderId, { filters: [IMAGE_FILTER] })).paths
    return path === undefined ? { status: 'canceled' as const } : terminalBackground.setFromFile(path)
  })
  router.handle('terminalBackground.get', () => terminalBackground.view())
  router.handle('terminalBackground.clear', () => terminalBackground.clear())
}
