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
  /** The folder through which the command line tool finds the application. Without it the tool cannot connect. */
  cliDir?: string | undefined
  /** Overrides the default options of every container. */
  container?: Partial<AppContainerOptions>
}
