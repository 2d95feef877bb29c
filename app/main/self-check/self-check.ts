/*
 * Runs a series of checks on a build and prints its findings as `smoke:` lines, ending in PASS or
 * FAIL. The launch mode picks one of two paths: the headless one only looks at the options for a
 * window, while the windowed one opens it and questions its page. Both check SQLite and a copy of
 * the profile, and both check the core unless the mode leaves it out. A step fails by throwing,
 * which ends the run, and `runSelfCheck` turns that into the FAIL line and the exit status.
 */
import { randomUUID } from 'node:crypto'
import { join } from 'node:path'
import { DatabaseSync } from 'node:sqlite'
import { messageOf } from '#core-model/errors'
import { VERSION } from '#core-model/version'
import type { DesktopShell } from '../../desktop/desktop-shell.ts'
import { describeSecureStorage } from '../context/secure-storage.ts'
import type { Sidecar } from '../sidecar/sidecar.ts'
import type { Launch } from '../shell/launch.ts'
import type { MainProcess } from '../shell/main-process.ts'
import { containerStatus, withProfileCopy } from './profile.ts'
import { checkUpgradeSnapshot } from './upgrade.ts'
import { checkChromeOptions, checkRenderer, checkShell } from './window.ts'

const LIMIT_MS = 60_000

export interface SelfCheckDeps {
  launch: Launch
  /** Uses a temporary folder, as does the profile that `main` has open. */
  desktop: DesktopShell
  main: MainProcess
  sidecar: Sidecar
  corePath: string
  /** The installation's own folder, which is only read. */
  userData: string
}

const say = (line: string) => console.log(`smoke: ${line}`)

/** Checks that the parts of this build work together, with a line for each. Returns the exit status. */
export async function runSelfCheck(deps: SelfCheckDeps): Promise<0 | 1> {
  const isHeadless = deps.launch.smokeMode === 'headless'
  // Filled by the window's `consoleError` events while the steps run, and printed only if the run
  // fails.
  const pageErrors: string[] = []
  // This promise can reject but never resolve, so it decides the race only when the time is up.
  const limit = Promise.withResolvers<never>()
  const timer = setTimeout(() => limit.reject(new Error(`timed out after ${LIMIT_MS} ms`)), LIMIT_MS)
  try {
    await Promise.race([isHeadless ? headlessSteps(deps) : windowedSteps(deps, pageErrors), limit.promise])
    say(isHeadless ? 'PASS (headless: no window was created, the renderer was not checked)' : 'PASS')
    return 0
  } catch (error) {
    // The stack is printed only in headless mode and if the error has one; otherwise the message
    // has to do.
    say(`FAIL ${(isHeadless && error instanceof Error && error.stack) || messageOf(error)}`)
    for (const text of pageErrors) say(`renderer error: ${text}`)
    return 1
  } finally {
    // Left pending, the timer could hold the process open for the rest of the minute.
    clearTimeout(timer)
  }
}

async function headlessSteps(deps: SelfCheckDeps): Promise<void> {
  const { launch, main, corePath, userData } = deps
  say(`${process.platform}-${process.arch}, packaged=${launch.isPackaged}, node ${process.versions.node}`)
  say(`userData ${userData}`)
  say(`core binary ${corePath}`)
  checkSqlite()
  say(`secure storage ${describeSecureStorage(main.profile.container.options.secureStorage)}`)
  say(`window options ok (${checkChromeOptions(process.platform, await main.windows.mainWindowOptions(null))})`)
  await checkProfile(deps)
  await checkCore(deps)
}

async function windowedSteps(deps: SelfCheckDeps, pageErrors: string[]): Promise<void> {
  const { launch, main } = deps
  // Where the system has no secret storage, the temporary profile waits for a first passphrase.
  const { container } = main.profile
  // Any passphrase will do for a temporary profile, so a random one is used and not kept here.
  if (container.isLocked()) await container.lock?.unlock(randomUUID())
  const window = await main.openFirstWindow()
  if (!window) throw new Error('the check was ended')
  window.on('consoleError', (text) => pageErrors.push(text))
  say(`renderer ok (window.velmarch: ${await checkRenderer(window)})`)
  checkSqlite()
  await checkProfile(deps)
  // The shell check needs the core as well, so this mode ends before both.
  if (launch.smokeMode === 'no-core') return say('sidecar skipped (--smoke-test=no-core)')
  await checkCore(deps)
  await checkShell(window)
  say('shell ok')
}

function checkSqlite(): void {
  // An in-memory database leaves no file behind, and the query shows that the engine both loads
  // and runs.
  const database = new DatabaseSync(':memory:')
  try {
    say(`node:sqlite ok (sqlite ${String(database.prepare('select sqlite_version() as version').get()?.['version'])})`)
  } finally {
    database.close()
  }
}

function checkProfile({ launch, main, desktop, userData }: SelfCheckDeps): Promise<void> {
  // Two folders go by the same name: `userData` is the installation's own, which is copied from,
  // and `desktop.folder('userData')` is the temporary one that receives the copy.
  return withProfileCopy(main, userData, join(desktop.folder('userData'), 'copy'), async (container) => {
    // `containerStatus` throws if the profile could not be opened, so further down a missing app
    // can only mean that a passphrase is awaited.
    say(`container ok (${containerStatus(container)})`)
    if (launch.smokeMode !== 'headless' || launch.env['VELMARCH_SMOKE_UPGRADE'] !== '1') return
    const result = container.hasApp
      ? await checkUpgradeSnapshot(container.app, VERSION)
      : 'skipped (the profile is not open: awaiting passphrase)'
    say(`upgrade snapshot ${result}`)
  })
}

async function checkCore({ sidecar }: SelfCheckDeps): Promise<void> {
  // Waiting for the client is the check itself, as a core that does not start makes it reject.
  await sidecar.client()
  say(`core.hello ok (velmarch-core ${sidecar.coreVersion ?? 'unknown'})`)
}
