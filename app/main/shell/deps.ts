import { mkdir } from 'node:fs/promises'
import { homedir, release } from 'node:os'
import { join } from 'node:path'
import { VelmarchError, messageOf } from '#core-model/errors'
import { VERSION } from '#core-model/version'
import type { CliLink } from '../cli/link.ts'
import { describeSecureStorage } from '../context/secure-storage.ts'
import type { ShellDeps } from '../handlers/shell-deps.ts'
import type { AppMenu } from '../menu/menu.ts'
import type { ProfileManager } from '../profile/profiles.ts'
import { ProfileRecovery } from '../profile/recovery.ts'
import { fileUpdateFeedState } from '../updater/feed-state.ts'
import type { CurrentProfile } from './current-profile.ts'
import { UPDATE_PUBLIC_KEY } from './launch.ts'
import type { MainProcessOptions } from './options.ts'
import { assertExternalUrl } from './security.ts'
import type { Windows } from '../windows/windows.ts'

export function createShellDeps(
  { desktop, launch, sidecar, appLog, chrome }: MainProcessOptions,
  parts: { profiles: ProfileManager; profile: CurrentProfile; windows: Windows; menu: AppMenu; cli: CliLink },
): ShellDeps {
  const { profiles, profile, windows, menu, cli } = parts
  const about = { appVersion: VERSION, platform: process.platform }
  const system = { arch: process.arch, osRelease: release(), versions: desktop.versions }
  return {
    ...about,
    system,
    core: sidecar,
    appLog: {
      dir: appLog.dir,
      write: (record) => appLog.write(record),
      openFolder: async () => {
        await mkdir(appLog.dir, { recursive: true, mode: 0o700 })
        await desktop.openPath(appLog.dir).catch((error: unknown) => {
          throw new VelmarchError('OPEN_FAILED', messageOf(error))
        })
      },
    },
    updatePublicKey: UPDATE_PUBLIC_KEY,
    updateFeedState: fileUpdateFeedState(join(desktop.folder('userData'), 'update-feed.json')),

    openExternal: async (url) => desktop.openExternal(assertExternalUrl(url)),
    showOpenDialog: async (senderId, { directory, multiSelections, startIn, ...request }) => {
      // Dialogs hide the .ssh folder, so nobody would find it from another one.
      const start = startIn === 'ssh' ? join(homedir(), '.ssh') : startIn && desktop.folder(startIn)
      const defaultPath = request.defaultPath ?? start
      const options = { title: 'Velmarch', ...request, defaultPath, folder: directory, multiple: multiSelections }
      const paths = await desktop.openDialog(options, windows.ownerWindow(senderId))
      return { canceled: paths.length === 0, paths }
    },
    showSaveDialog: async (senderId, request) => {
      const path = await desktop.saveDialog(request, windows.ownerWindow(senderId))
      return { canceled: path === null, path }
    },
    printPdf: (html, options) => desktop.printPdf(html, options),
    openWindow: async () => (await windows.openWindow()).pageId,
    setUnsaved: (senderId, isUnsaved) => windows.setUnsaved(senderId, isUnsaved),
    setContentProtection: (senderId, enabled) => windows.ownerWindow(senderId)?.setContentProtection(enabled) ?? false,
    windowChrome: chrome,
    menu,
    cli,
    setRunning: (senderId, terminals) => windows.setRunning(senderId, terminals),
    relaunch: async () => {
      if (!(await windows.mayLose())) return
      if (!launch.isTestMode) desktop.relaunch()
      desktop.quit()
    },

    profileRecovery: new ProfileRecovery({
      container: () => profile.container,
      restart: (steps) => profile.restartContainer(profile.container.paths, steps),
      writeClipboard: (text) => profile.container.options.clipboard.writeText(text),
      facts: () => ({
        ...about,
        ...system,
        shell: { name: 'browser', version: desktop.versions['browser'] },
        secretStorage: describeSecureStorage(profile.container.options.secureStorage),
        logDir: appLog.dir,
      }),
    }),
    profiles: {
      list: () => profiles.list(),
      create: (name) => profiles.create(name),
      switchTo: async (id) => {
        const isSwitching = await windows.mayLose()
        if (isSwitching) await profile.switchTo(id)
        return { isSwitching }
      },
    },
  }
}
