/*
 * Builds the set of functions and facts through which request handlers reach the desktop, the log
 * folder and profile recovery. Most of it adapts desktop calls: it fills in defaults, finds the
 * owner window of the sender and turns results into the shape of an answer. The container is
 * looked up at each use, since a profile switch replaces it.
 */
import { mkdir } from 'node:fs/promises'
import { homedir, release } from 'node:os'
import { join } from 'node:path'
import { errorWithText } from '#core-model/error-text'
import { VERSION } from '#core-model/version'
import { describeSecureStorage } from '../context/secure-storage.ts'
import type { ShellDeps } from '../handlers/shell-deps.ts'
import { ProfileRecovery } from '../profile/recovery.ts'
import { fileUpdateFeedState } from '../updater/feed-state.ts'
import type { CurrentProfile } from './current-profile.ts'
import type { MainProcessOptions } from './options.ts'
import { assertExternalUrl } from './security.ts'
import type { Windows } from '../windows/windows.ts'

type Parts = Pick<ShellDeps, 'cli' | 'menu' | 'profiles'> & { profile: CurrentProfile; windows: Windows }

export function createShellDeps(options: MainProcessOptions, parts: Parts): ShellDeps {
  const { desktop, launch, sidecar, appLog, chrome } = options
  const { profile, windows } = parts
  const system = { platform: process.platform, arch: process.arch, osRelease: release(), versions: desktop.versions }
  return {
    ...parts,
    system,
    core: sidecar,
    appLog,
    desktop,
    windowChrome: chrome,
    profileRecovery: new ProfileRecovery({
      // A function, because `profile.container` throws until a container exists and later returns
      // a different one.
      errorText: (error) => profile.container.options.language.errorText(error),
      container: () => profile.container,
      // Restarts with the paths of the current container, so the same profile opens again after
      // the recovery steps.
      restart: (steps) => profile.restartContainer(profile.container.paths, steps),
      writeClipboard: (text) => profile.container.options.clipboard.writeText(text),
      facts: () => ({
        ...system,
        appVersion: VERSION,
        shell: { name: 'browser', version: desktop.versions['browser'] },
        secretStorage: describeSecureStorage(profile.container.options.secureStorage),
        logDir: appLog.dir,
      }),
    }),
    updateFeedState: fileUpdateFeedState(join(desktop.folder('userData'), 'update-feed.json')),

    async openLogFolder() {
      // The folder may not exist yet. With `recursive`, an existing one is no error and keeps its
      // mode.
      await mkdir(appLog.dir, { recursive: true, mode: 0o700 })
      await desktop.openPath(appLog.dir).catch((error: unknown) => {
        throw errorWithText('OPEN_FAILED', { cause: error })
      })
    },
    // The check runs before the desktop sees the address, and `async` turns what it throws into a
    // rejection.
    openExternal: async (url) => desktop.openExternal(assertExternalUrl(url)),
    async showOpenDialog(senderId, { directory, multiSelections, startIn, ...request }) {
      // Dialogs hide the .ssh folder, so nobody would find it from another one.
      const ssh = join(homedir(), '.ssh')
      const start = { ssh, knownHosts: join(ssh, 'known_hosts'), downloads: desktop.folder('downloads') }
      // A path in the request wins over `startIn`. For home /home/ann, 'knownHosts' gives
      // /home/ann/.ssh/known_hosts; with neither, it stays undefined.
      const defaultPath = request.defaultPath ?? (startIn && start[startIn])
      // The order matters: a title in the request replaces the default one, while the path worked
      // out above replaces the request's.
      const look = { title: 'Velmarch', ...request, defaultPath, folder: directory, multiple: multiSelections }
      const paths = await desktop.openDialog(look, windows.ownerWindow(senderId))
      return { canceled: paths.length === 0, paths }
    },
    async showSaveDialog(senderId, request) {
      const path = await desktop.saveDialog(request, windows.ownerWindow(senderId))
      return { canceled: path === null, path }
    },
    async relaunch() {
      // Asks before anything is lost; if the person declines, nothing has changed yet.
      if (!(await windows.mayLose())) return
      if (!launch.isTestMode) desktop.relaunch()
      desktop.quit()
    },
  }
}
