import { spawn } from 'node:child_process'
import { chmod, mkdir, mkdtemp, readFile, rm, writeFile } from 'node:fs/promises'
import { homedir, tmpdir } from 'node:os'
import { dirname, join } from 'node:path'
import { setTimeout as delay } from 'node:timers/promises'
import { type Page, chromium } from 'playwright'
import type { InvokeChannel } from '#contract/ipc/channels'
import type { IpcResult } from '#contract/ipc/envelope'
import type { InvokeAnswer, InvokePayload } from '#contract/ipc/invoke'
import { internalError } from '#core-model/errors'
import { findBrowser } from '../../app/desktop/browser.ts'
import { MAIN_FLAGS } from '../../scripts/node-flags.ts'
import { startDisplay } from '../desktop/private-display.ts'

const ROOT = dirname(dirname(import.meta.dirname))

/** The passphrase of the profile, which opens with it automatically. */
export const TEST_PASSPHRASE = 'only for tests'

export interface Application {
  /** The first window. */
  page: Page
  pid: number
  startedAt: number
  userData: string
  /** Everything that the application has printed so far. */
  output(): string
  /** Simulates closing the terminal that started the application. */
  closeOutput: () => void
  /** Settles with the exit status. */
  ended: Promise<number | null>
  /** Starts the program again with the same display and user data, and waits for its end. */
  run(args: string[], settings?: NodeJS.ProcessEnv): Promise<{ status: number | null; output: string }>
  end(): Promise<void>
}

/**
 * Starts the application with its own profile and display. Build the page first (`vite build`). It uses the real
 * browser, started by a wrapper script of the same name that adds a debugging port for the test.
 */
export async function startApplication(
  profile?: string,
  settings: NodeJS.ProcessEnv = {},
  undisturbedMs = 0,
  program = join(ROOT, 'app/main/main.ts'),
): Promise<Application> {
  const folder = await mkdtemp(join(tmpdir(), 'velmarch-'))
  const userData = profile ?? join(folder, 'profile')
  const [programs, home] = [join(folder, 'bin'), join(folder, 'home')]
  for (const made of [programs, home]) await mkdir(made)
  await writeFile(join(programs, 'chromium'), `#!/bin/sh\nexec "${findBrowser()}" --remote-debugging-port=0 "$@"\n`)
  await chmod(join(programs, 'chromium'), 0o755)
  const display = await startDisplay()
  const portFile = join(userData, 'browser', 'DevToolsActivePort')
  // An old file names a port that is no longer in use.
  await rm(portFile, { force: true })

  const env = {
    // A bare machine names no character set, and its shells would take none but ASCII.
    LANG: 'C.UTF-8',
    ...process.env,
    // Shells read files in the person's home folder, and one that is killed can leave a lock there that delays the next
    // one for a minute.
    HOME: home,
    // Compiled modules stay cached, as between two normal starts.
    XDG_CACHE_HOME: process.env['XDG_CACHE_HOME'] ?? join(homedir(), '.cache'),
    VELMARCH_PROFILE_DIR: userData,
    VELMARCH_E2E: '1',
    VELMARCH_TEST_SECRET_PASSPHRASE: TEST_PASSPHRASE,
    PATH: `${programs}:${process.env['PATH']}`,
    ...settings,
  }
  const startedAt = Date.now()
  const { child, output, ended } = startProgram([program], env)
  const run: Application['run'] = async (args, more) => {
    const other = startProgram([program, ...args], { ...env, ...more })
    return { status: await other.ended, output: other.output() }
  }

  const end = async () => {
    child.kill()
    await ended
    await display.end()
    await rm(folder, { recursive: true, force: true, maxRetries: 10, retryDelay: 200 })
  }
  try {
    // Playwright slows down a page that is still loading.
    await delay(undisturbedMs)
    const page = await firstPage(portFile, ended)
    const closeOutput = () => [child.stdout, child.stderr].forEach((stream) => stream.destroy())
    return { page, pid: child.pid!, startedAt, userData, output, closeOutput, ended, run, end }
  } catch (error) {
    await end()
    throw new Error(`The application did not open its window: ${output()}`, { cause: error })
  }
}

function startProgram(args: string[], env: NodeJS.ProcessEnv) {
  const child = spawn(process.execPath, [...MAIN_FLAGS, ...args], { env, stdio: ['ignore', 'pipe', 'pipe'] })
  let output = ''
  for (const stream of [child.stdout, child.stderr]) stream.on('data', (data: Buffer) => (output += data.toString()))
  const ended = new Promise<number | null>((resolve) => child.once('close', resolve))
  return { child, output: () => output, ended }
}

/** Sends a request like the page does. */
export async function invokeIn<C extends InvokeChannel>(
  page: Page,
  channel: C,
  input?: InvokePayload<C>,
): Promise<InvokeAnswer<C>> {
  await page.waitForFunction(() => 'velmarch' in globalThis)
  const result: IpcResult = await page.evaluate(`velmarch.invoke('${channel}', ${JSON.stringify(input)})`)
  if (!result.ok) throw internalError(result.error.code, result.error.message)
  return result.value as InvokeAnswer<C>
}

// Only a failing test waits this long. With 45 busy processes on three cores, a window took over a minute to open, and
// its page half a minute to load. The tests' own limit is later, so that these say what is missing.
const OPEN_WITHIN_MS = 180_000
const SHOW_WITHIN_MS = 90_000

async function firstPage(portFile: string, ended: Promise<unknown>): Promise<Page> {
  let isOver = false
  void ended.then(() => (isOver = true))
  for (const end = Date.now() + OPEN_WITHIN_MS; Date.now() < end && !isOver; await delay(50)) {
    const [port, path] = (await readFile(portFile, 'utf8').catch(() => '')).split('\n')
    if (!port || !path) continue
    const browser = await chromium.connectOverCDP(`ws://127.0.0.1:${port}${path}`)
    const page = browser.contexts()[0]?.pages()[0]
    page?.context().setDefaultTimeout(SHOW_WITHIN_MS)
    if (page) return page
    await browser.close()
  }
  throw new Error('no page')
}
