import type { DesktopShell } from '../../desktop/desktop-shell.ts'
import type { AppContainerOptions } from '../context/options.ts'
import type { AppLogFile } from '../log/log-file.ts'
import type { LoopWatch } from '../log/loop-watch.ts'
import type { Sidecar } from '../sidecar/sidecar.ts'
import type { WindowChrome } from '../windows/window-chrome.ts'
import type { Launch } from './launch.ts'

export interface MainProcessOptions {
  launch: Launch
  desktop: DesktopShell
  chrome: WindowChrome
  sidecar: Sidecar
  appLog: AppLogFile
  loop: LoopWatch
  /** Where commands of this user find the application. Without it none does. */
  cliDir?: string | undefined
  /** In place of what every container would get. */
  container?: Partial<AppContainerOptions>
}
