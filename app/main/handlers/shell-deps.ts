import type { InvokeAnswer, InvokeInput } from '#contract/ipc/invoke'
import type { DesktopShell } from '../../desktop/desktop-shell.ts'
import type { CliLink } from '../cli/link.ts'
import type { AppLogFile } from '../log/log-file.ts'
import type { AppMenu } from '../menu/menu.ts'
import type { ProfileManager } from '../profile/profiles.ts'
import type { ProfileRecovery } from '../profile/recovery.ts'
import type { Sidecar } from '../sidecar/sidecar.ts'
import type { UpdateFeedState } from '../updater/feed-state.ts'
import type { WindowChrome } from '../windows/window-chrome.ts'

/** What handlers use of the process around the profile. The same for every container. */
export interface ShellDeps {
  appVersion: string
  platform: string
  system: { arch: string; osRelease: string; versions: Readonly<Record<string, string>> }
  core: Pick<Sidecar, 'coreVersion' | 'capabilities'>
  appLog: Pick<AppLogFile, 'dir' | 'write'> & { openFolder(): Promise<void> }
  updatePublicKey: string
  updateFeedState: UpdateFeedState

  /** Throws for an address that is not for a browser or a mail program. */
  openExternal(url: string): Promise<void>
  /** These two open over the sender's window. */
  showOpenDialog(senderId: number, request: InvokeInput<'dialog.openFile'>): Promise<InvokeAnswer<'dialog.openFile'>>
  showSaveDialog(senderId: number, request: InvokeInput<'dialog.saveFile'>): Promise<InvokeAnswer<'dialog.saveFile'>>
  /** On A4. The document runs no script and loads nothing. */
  printPdf: DesktopShell['printPdf']
  /** Returns the id of its page. */
  openWindow(): Promise<number>
  /** Returns false where the system cannot keep a window out of screenshots. */
  setContentProtection(senderId: number, enabled: boolean): boolean
  setUnsaved(senderId: number, isUnsaved: boolean): void
  setRunning(senderId: number, terminals: number): void
  windowChrome: WindowChrome
  menu: Pick<AppMenu, 'model' | 'run'>
  cli: Pick<CliLink, 'status'>
  /** Does nothing if the person would lose something and declines. */
  relaunch(): Promise<void>

  profiles: Pick<ProfileManager, 'list' | 'create'> & {
    switchTo(id: string): Promise<InvokeAnswer<'profiles.switch'>>
  }
  profileRecovery: ProfileRecovery
}
