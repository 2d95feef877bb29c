import { mkdtempSync, rmSync } from 'node:fs'
import { chmod } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { basename, dirname, join } from 'node:path'
import { EVENT_CHANNELS, INVOKE_CHANNELS, SEND_CHANNELS } from '#contract/ipc/channels'
import { RENDERER_CSP } from '#core-model/csp'
import { createLogger, setLogSink } from '#core-model/logger'
import { bridgeScript } from '../../bridge/bridge.ts'
import { createShell } from '../../desktop/chromium-shell.ts'
import type { DesktopShell } from '../../desktop/desktop-shell.ts'
import { resolveCoreBinary } from '../sidecar/binary.ts'
import { AppLogFile } from '../log/log-file.ts'
import { LoopWatch } from '../log/loop-watch.ts'
import type { Launch } from './launch.ts'
import { ALLOWED_PERMISSIONS, devCsp } from './security.ts'

/** Whatever made a self-check fail may also block the shutdown, and nobody is there to quit a second time. */
const CHECK_STOP_MS = 15_000

/** Settles in the page once that shows something. */
const FIRST_PAINT = `new Promise((painted) =>
  new PerformanceObserver(() => painted()).observe({ type: 'paint', buffered: true }))`

const withoutWindow = () => import('./without-window.ts')

const logger = createLogger('main')

/** Settles once the first window is open. */
export async function start(launch: Launch): Promise<void> {
  // A self-check may run beside the application, so it writes only to a folder of its own.
  const desktop = desktopIn(launch.smokeMode === 'off' ? launch.userData : folderUntilExit(), launch)
  try {
    await startIn(desktop, launch)
  } catch (error) {
    const { hasDisplay, tellFailedStart } = await withoutWindow()
    // Whoever checks the parts needs the whole error, unless only the display is missing.
    const isCheck = launch.smokeMode !== 'off'
    if (launch.smokeMode === 'headless' || (isCheck && hasDisplay())) throw error
    await tellFailedStart(error, desktop)
    desktop.exit(1)
  }
}

/**
 * Browser and profile take about equally long, so they start in parallel: this file imports only what the browser needs,
 * and loads the rest meanwhile.
 */
async function startIn(desktop: DesktopShell, launch: Launch): Promise<void> {
  const { smokeMode } = launch
  // A check that is ended early, by a signal or by closing its window, has not passed.
  if (smokeMode !== 'off') process.exitCode = 1
  if (smokeMode === 'headless') process.on('uncaughtException', failSmokeTest)
  // A folder that existed before may be open to other users. Some file systems have no modes.
  await chmod(desktop.folder('userData'), 0o700).catch(() => {})

  const starts = [launch.args]
  const stopCollecting = [
    desktop.on('secondInstance', (args) => starts.push(args)),
    desktop.on('openLink', (url) => starts.push([url])),
  ]
  // Whoever leaves the profile to the other computer is not told that Velmarch is open on this one.
  const mayTakeFrom = async (computer: string) =>
    (await (await withoutWindow()).askToTake(desktop, computer)) || desktop.exit(0)
  const claim = () => desktop.claimInstance([...launch.args], mayTakeFrom)
  if (smokeMode === 'off' && !launch.isTestMode && !(await claim())) {
    console.log('Velmarch is already open.')
    desktop.exit(0)
  }

  const appLog = startLogging(join(desktop.folder('userData'), 'logs'))
  for (const signal of ['SIGINT', 'SIGTERM', 'SIGHUP'])
    process.on(signal, () => {
      logger.info('told to quit', { signal })
      desktop.quit()
    })
  const corePath = resolveCoreBinary({
    ...launch,
    platform: process.platform,
    arch: process.arch,
  })

  // Loading modules blocks the event loop, and must not keep the browser from being started.
  const launched = Promise.withResolvers<void>()
  if (smokeMode === 'headless') launched.resolve()
  const [, { main, sidecar }] = await Promise.all([
    smokeMode === 'headless' || startBrowser(desktop, launch, launched.resolve),
    launched.promise.then(compose),
  ])
  if (smokeMode === 'off') {
    const window = await main.openFirstWindow()
    // The core is ready before anybody has typed an address; started earlier, it would delay the first frame by 100 ms.
    // An error is reported to whoever needs the core.
    const startCore = () => sidecar.client().catch(() => {})
    window?.on('ready', () => void window.run(FIRST_PAINT).then(startCore, () => {}))
  } else {
    const { runSelfCheck } = await import('../self-check/self-check.ts')
    const userData = desktopIn(launch.userData, launch).folder('userData')
    process.exitCode = await runSelfCheck({ launch, desktop, main, sidecar, corePath, userData })
    desktop.quit()
    setTimeout(() => process.exit(), CHECK_STOP_MS)
  }

  async function compose() {
    const { WindowChrome } = await import('../windows/window-chrome.ts')
    const [chrome, { MainProcess }, { Sidecar }, { cliDirFor }] = await Promise.all([
      WindowChrome.decide(desktop, launch),
      import('./main-process.ts'),
      import('../sidecar/sidecar.ts'),
      import('../cli/link.ts'),
    ])
    const sidecar = new Sidecar({ binPath: corePath })
    const loop = new LoopWatch((record) => appLog.write(record))
    loop.start()
    const main = new MainProcess({ launch, desktop, chrome, sidecar, appLog, loop, cliDir: cliDirFor(launch) })
    for (const stop of stopCollecting) stop()
    await main.start(starts)
    return { main, sidecar }
  }
}

function desktopIn(userData: string | undefined, { installRoot, isPackaged }: Launch): DesktopShell {
  return createShell({
    name: 'velmarch',
    resources: join(installRoot, 'resources'),
    ...(isPackaged && { program: join(installRoot, 'velmarch') }),
    ...(userData && { userData }),
  })
}

function startBrowser(desktop: DesktopShell, { entryPath, devServer }: Launch, launched: () => void): Promise<void> {
  return desktop.start({
    pageRoot: dirname(entryPath),
    entry: basename(entryPath),
    ...(devServer && { devServer }),
    bridgeScript: bridgeScript({ invoke: INVOKE_CHANNELS, send: SEND_CHANNELS, event: EVENT_CHANNELS }),
    policy: devServer ? devCsp(new URL(devServer).origin) : RENDERER_CSP,
    allowedPermissions: ALLOWED_PERMISSIONS,
    launched,
    failed: async (error) => (await withoutWindow()).tellFailedStart(error, desktop),
  })
}

function startLogging(folder: string): AppLogFile {
  const file = new AppLogFile(folder)
  const toConsole = setLogSink((record) => {
    file.write(record)
    toConsole(record)
  })
  // The terminal that started the application may close before it. The log file still gets every line.
  for (const stream of [process.stdout, process.stderr]) stream.on('error', () => {})
  const described = (error: unknown) => ({
    error: String(error),
    ...(error instanceof Error && { stack: error.stack }),
  })
  process.on('unhandledRejection', (error) => logger.error('unhandled promise rejection', described(error)))
  process.on('uncaughtExceptionMonitor', (error) => logger.error('uncaught exception', described(error)))
  return file
}

function folderUntilExit(): string {
  const folder = mkdtempSync(join(tmpdir(), 'velmarch-check-'))
  process.on('exit', () => rmSync(folder, { recursive: true, force: true, maxRetries: 5 }))
  return folder
}

function failSmokeTest(error: Error): never {
  console.log(`smoke: FAIL uncaught ${error.stack ?? String(error)}`)
  process.exit(1)
}
