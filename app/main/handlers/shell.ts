/*
 * Answers requests from the windows about the application, its menu, dialogs, links, windows and
 * profiles, mostly by passing them on to the objects in `shell` and `container`. Handlers that act
 * for one window take `senderId` from the router's second argument, not from the request itself.
 * Saving a text takes two calls in order: `dialog.saveFile` records a grant for the chosen path,
 * and `dialog.saveText` takes that grant before it writes.
 */
import { VERSION } from '#core-model/version'
import type { AppContainer } from '../container/container.ts'
import { writeChosenFile } from '../disk/write-chosen.ts'
import type { Router } from '../ipc/router.ts'
import type { ShellDeps } from './shell-deps.ts'

/** Windows, dialogs, the clipboard and other functions of the desktop. */
export function registerShellHandlers(router: Router, container: AppContainer, shell: ShellDeps): void {
  const { core, menu, profile, profiles, system, windowChrome, windows } = shell

  router.handle('app.info', () => ({
    version: VERSION,
    platform: system.platform,
    coreVersion: core.coreVersion ?? null,
    capabilities: [...core.capabilities, ...(container.options.secureStorage.available ? ['secure-storage'] : [])],
  }))
  router.handle('app.relaunch', () => shell.relaunch())
  router.handle('app.menu', () => menu.model())
  router.handle('app.menuRun', ({ id }, { senderId }) => menu.run(senderId, id))

  router.handle('shell.openExternal', ({ url }) => shell.openExternal(url))
  router.handle('dialog.openFile', (request, { senderId }) => shell.showOpenDialog(senderId, request))
  router.handle('dialog.saveFile', async (request, { senderId }) => {
    const answer = await shell.showSaveDialog(senderId, request)
    // A null path grants nothing. The grant is bound to both the sender and the path, and the
    // later write has to present the same pair.
    if (answer.path !== null) container.saveGrants.grant(senderId, answer.path)
    return answer
  })
  router.handle('dialog.saveText', ({ path, text }, { senderId }) =>
    writeChosenFile(container, container.saveGrants.take(senderId, path), text),
  )
  router.handle('links.take', () => container.links.take())
  router.handle('links.status', async () => ({
    enabled: container.app.settings.get()['links.handleSsh'],
    registered: await container.links.registered(),
  }))

  router.handle('window.new', async () => ({ windowId: (await windows.openWindow()).pageId }))
  router.handle('window.setContentProtection', ({ enabled }, { senderId }) => {
    // If the sender has no owner window, the optional call gives undefined, which becomes false
    // here. The answer is true only if protection was asked for and also took effect; with
    // `enabled` false it is false whatever `isSet` holds.
    const isSet = windows.ownerWindow(senderId)?.setContentProtection(enabled) ?? false
    return { isProtected: enabled && isSet }
  })
  router.handle('window.setUnsaved', ({ unsaved }, { senderId }) => windows.setUnsaved(senderId, unsaved))
  router.handle('window.mayClose', async (closing, { senderId }) => ({
    mayClose: await windows.mayClose(senderId, closing),
  }))
  router.handle('window.chrome', (_, { senderId }) => windowChrome.info(senderId))
  router.handle('window.control', ({ action }, { senderId }) => windowChrome.control(senderId, action))
  router.handle('window.resizeDrag', (drag, { senderId }) => windowChrome.resizeDrag(senderId, drag))
  router.handle('window.setTitleBar', (look, { senderId }) => windowChrome.setTitleBar(senderId, look))
  router.handle('window.setSystemTitleBar', ({ enabled }) => windowChrome.setSystemTitleBar(enabled))

  router.handle('profiles.list', () => profiles.list())
  router.handle('profiles.create', ({ name }) => profiles.create(name))
  router.handle('profiles.switch', async ({ id }) => {
    // Without a yes from `mayLose` the profile stays as it is, and the window learns this from
    // `isSwitching: false` rather than from an error.
    const isSwitching = await windows.mayLose()
    if (isSwitching) await profile.switchTo(id)
    return { isSwitching }
  })
}
