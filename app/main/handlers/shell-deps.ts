import type { InvokeAnswer, InvokeInput } from '#contract/ipc/invoke'
import type { DesktopShell } from '../../desktop/desktop-shell.ts'
import type { CliLink } from '../cli/link.ts'
import type { AppLogFile } from '../log/log-file.ts'
import type { AppMenu } from '../menu/menu.ts'
import type { ProfileManager } from '../profile/profiles.ts'
import type { ProfileRecovery } from '../profile/recovery.ts'
import type { CurrentProfile } from '../shell/current-profile.ts'
import type { Sidecar } from '../sidecar/sidecar.ts'
import type { UpdateFeedState } from '../updater/feed-state.ts'
import type { WindowChrome } from '../windows/window-chrome.ts'
import type { Windows } from '../windows/windows.ts'

/** The parts of the process around the profile that handlers use. The same for every container. */
export interface ShellDeps {
  system: { platform: string; arch: string; osRelease: string; versions: Readonly<Record<string, string>> }
  core: Pick<Sidecar, 'coreVersion' | 'capabilities'>
  appLog: Pick<AppLogFile, 'dir' | 'write'>
  desktop: Pick<DesktopShell, 'printPdf'>
  windows: Pick<Windows, 'mayClose' | 'mayLose' | 'openWindow' | 'ownerWindow' | 'setUnsaved'>
  windowChrome: WindowChrome
  menu: Pick<AppMenu, 'model' | 'run'>
  cli: Pick<CliLink, 'status'>
  profile: Pick<CurrentProfile, 'switchTo'>
  profiles: Pick<ProfileManager, 'list' | 'create'>
  profileRecovery: ProfileRecovery
  updateFeedState: UpdateFeedState

  openLogFolder(): Promise<void>
  /** Throws for an address that is not for a browser or a mail program. */
  openExternal(url: string): Promise<void>
  /** These two open over the sender's window. */
  showOpenDialog(senderId: number, request: InvokeInput<'dialog.openFile'>): Promise<InvokeAnswer<'dialog.openFile'>>
  showSaveDialog(senderId: number, request: InvokeInput<'dialog.saveFile'>): Promise<InvokeAnswer<'dialog.saveFile'>>
  /** Does nothing if the person would lose something and declines. */
  relaunch(): Promise<void>
}
