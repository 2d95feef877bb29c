import { type ChildProcess, spawn } from 'node:child_process'
import { once } from 'node:events'
import { mkdirSync, mkdtempSync, readlinkSync, rmSync, statfsSync, symlinkSync, writeFileSync } from 'node:fs'
import { readlink } from 'node:fs/promises'
import { connect } from 'node:net'
import { hostname } from 'node:os'
import { join } from 'node:path'
import type { Duplex } from 'node:stream'
import { text } from 'node:stream/consumers'
import { setTimeout as delay } from 'node:timers/promises'
import { BrowserEnded, DevTools } from './devtools.ts'
import { ignoreGone } from './gone.ts'
import { findProgram } from './system/programs.ts'
import { withTimeout } from './timeout.ts'

export interface Browser {
  devTools: DevTools
  version: string
  /** Shows an address in a window of its own, without tabs or address bar. */
  open(url: string): void
  /** Ends it without asking any page. */
  end(): Promise<void>
}

const PROGRAMS = ['chromium', 'chromium-browser', 'google-chrome-stable', 'microsoft-edge-stable', 'brave-browser']
/** The first version with `Uint8Array.fromBase64` and `toBase64`, which the message channel uses. */
const OLDEST_VERSION = 140
const END_TIMEOUT_MS = 3000

const FLAGS = [
  '--remote-debugging-pipe=cbor',
  '--no-startup-window',
  '--no-first-run',
  '--no-default-browser-check',
  // Until a page handles its keys, they would be commands to the browser: open a window, close this one. This also
  // removes the context menu of a title bar that the browser draws.
  '--force-app-mode',
  // The flags below do not stop the browser's own requests for updates, time and accounts. Nothing listens at this
  // proxy.
  '--proxy-server=http://127.0.0.1:9',
  // Requests of a page can be refused one by one, but not its WebSockets and WebRTC calls: they go to the same proxy.
  '--proxy-bypass-list=<-loopback>',
  '--webrtc-ip-handling-policy=disable_non_proxied_udp',
  '--disable-background-networking',
  '--disable-component-update',
  '--disable-sync',
  '--disable-domain-reliability',
  '--disable-breakpad',
  '--no-pings',
  '--disable-extensions',
  '--disable-default-apps',
  '--disable-hang-monitor',
  '--hide-crash-restore-bubble',
  '--password-store=basic',
  '--use-mock-keychain',
  '--overscroll-history-navigation=0',
  '--disable-pinch',
  // A minimised window would otherwise run its timers once a second.
  '--disable-background-timer-throttling',
  '--disable-renderer-backgrounding',
  '--disable-backgrounding-occluded-windows',
  // A controlled page notes the line of every error that is made in it. Unless lines are kept from the start, the whole
  // file is parsed again for that, and libraries make an error while they load.
  '--js-flags=--no-enable-lazy-source-positions',
  // Our pages use no network, so it needs no process of its own.
  '--enable-features=NetworkServiceInProcess2',
  `--disable-features=${[
    'Translate',
    'MediaRouter',
    'OptimizationHints',
    'NetworkTimeServiceQuerying',
    // Would delay messages after a key press until the next frame, and the key's echo would miss that frame.
    'DeferRendererTasksAfterInput',
    // Would start a second process for pages beside the first, which needs the time and memory itself.
    'SpareRendererForSitePerProcess',
  ].join()}`,
]

const PREFERENCES = {
  signin: { allowed: false },
  credentials_enable_service: false,
  autofill: { profile_enabled: false, credit_card_enabled: false },
  translate: { enabled: false },
  browser: { custom_chrome_frame: false, enable_spellchecking: false },
}

/** Where the browser saves the content of every field, to restore it after a crash. No flag turns that off. */
const SESSION_FOLDERS = ['Sessions', 'Sessions_Encrypted']
/** Links by which a running browser marks its profile. The first one leads to the name of its computer and its process. */
const LOCKS = ['SingletonLock', 'SingletonCookie', 'SingletonSocket']
/** What the kernel calls a file system in memory. */
const TMPFS = 0x01021994

/** A policy of whoever manages this computer keeps the browser from showing our pages. */
export class ForbiddenByPolicy extends Error {
  readonly code = 'BROWSER_MANAGED'
  readonly policy: string

  constructor(policy: 'RemoteDebuggingAllowed' | 'DeveloperToolsAvailability' | 'URLBlocklist') {
    super(`The browser's policy ${policy} forbids it`)
    this.policy = policy
  }
}

/** What the browser prints when it leaves its control pipe closed. It then runs on, and would never answer. */
const UNCONTROLLED = 'remote debugging is disallowed'

export function findBrowser(): string {
  const program = findProgram(...PROGRAMS)
  if (!program) throw new Error(`No browser found. Install one of: ${PROGRAMS.join(', ')}`)
  return program
}

/**
 * Asks before it takes a profile from another computer, whose browser still uses it or crashed. Chromium would ask in a
 * window, and ends if it may not show one.
 */
export async function claimProfile(profile: string, mayTakeFrom: (computer: string) => Promise<boolean>) {
  const holder = unlessItFails(() => readlinkSync(join(profile, LOCKS[0]!)))
  const computer = holder?.replace(/-\d+$/, '') ?? hostname()
  if (computer === hostname()) return true
  if (!(await mayTakeFrom(computer))) return false
  for (const lock of LOCKS) rmSync(join(profile, lock), { force: true })
  return true
}

/** Starts the browser without a window, in its own profile. `ownFlags` override the usual ones. */
export async function startBrowser(profile: string, ...ownFlags: string[]): Promise<Browser> {
  const program = findBrowser()
  const forgetSessions = prepareProfile(profile)
  const flags = [`--user-data-dir=${profile}`, ...ownFlags]
  // It refuses to sandbox as root; the second flag hides the warning about that in every window.
  if (process.getuid?.() === 0) flags.push('--no-sandbox', '--test-type')
  // Without a locale it ignores dropped files with non-ASCII names. A crash dump holds a page's memory, and would go to
  // the folder of the user's own browser.
  const env = { LANG: 'C.UTF-8', ...process.env, BREAKPAD_DUMP_LOCATION: join(profile, 'Crash Reports') }

  // A browser that is still shutting down holds the profile: the new one passes its command on to it and exits.
  for (let attempt = 0; ; attempt++) {
    const child = spawn(program, [...FLAGS, ...flags], { env, stdio: ['ignore', 'ignore', 'pipe', 'pipe', 'pipe'] })
    const complaints = lastLines(child)
    const ended = once(child, 'exit')
    // Its helper processes outlive it by a moment and still write to the profile. They hold its pipes until they end.
    const allEnded = new Promise((resolve) => child.once('close', resolve))
    const devTools = new DevTools(child.stdio[4] as Duplex, child.stdio[3] as Duplex)
    const uncontrolled = new Promise<never>((_, reject) => {
      child.stderr?.on('data', (data: Buffer) => {
        if (data.includes(UNCONTROLLED)) reject(new ForbiddenByPolicy('RemoteDebuggingAllowed'))
      })
    })
    const version = await Promise.race([devTools.version().catch(() => null), uncontrolled]).catch((error: unknown) => {
      child.kill()
      throw error
    })
    if (version === null) {
      const [status, signal] = await ended
      if (status === 0 && attempt < 25) {
        await delay(200)
        continue
      }
      const failed = `The browser ${program} did not start:`
      // What it had printed by then is no cause, except for a failed check, after which it ends itself.
      if (signal) throw new BrowserEnded(`${failed} ${complaints().includes(':FATAL:') ? complaints() : signal}`)
      throw new Error(`${failed} ${complaints() || `status ${status}`}`)
    }
    const major = Number(/\/(\d+)/.exec(version.product)?.[1])
    if (!(major >= OLDEST_VERSION)) {
      child.kill()
      throw new Error(`${version.product} is too old. At least version ${OLDEST_VERSION} is needed`)
    }
    void allEnded.then(forgetSessions)
    return {
      devTools,
      version: version.product,
      open: (url) => {
        const args = [...flags, `--app=${url}`]
        const startUnlessEnded = async (): Promise<void> => {
          // Beside the next browser, the second start would take a window from it and end.
          await devTools.version()
          startAgain(program, args, env)
        }
        handOver(profile, [program, ...args])
          .catch(startUnlessEnded)
          .catch(ignoreGone)
      },
      end: async () => {
        devTools.root.send('Browser.close').catch(ignoreGone)
        const hasEnded = () => withTimeout(END_TIMEOUT_MS, 'The browser', allEnded)
        await hasEnded().catch(() => {
          child.kill('SIGKILL')
          // Only then is removed what it remembers.
          return hasEnded().catch(() => {})
        })
      },
    }
  }
}

/** Sends the running browser what a second start would send it, without the 200 ms that a start takes. */
async function handOver(profile: string, command: string[]): Promise<void> {
  const socket = connect(await readlink(join(profile, 'SingletonSocket')))
  socket.end(['START', profile, ...command].join('\0'))
  if ((await text(socket)) !== 'ACK') throw new Error('The browser did not take the command')
}

/**
 * A second start passes its command to the running browser and exits. If that one has just ended, the second would run
 * on with nobody in control of it; its closed control pipe makes it exit.
 */
function startAgain(program: string, args: string[], env: NodeJS.ProcessEnv): void {
  const second = spawn(program, ['--remote-debugging-pipe', ...args], {
    env,
    stdio: ['ignore', 'ignore', 'ignore', 'pipe', 'pipe'],
  })
  for (const pipe of second.stdio) pipe?.destroy()
  // The caller notices that no window opens.
  second.on('error', () => {})
}

/** Returns the function that removes what must not outlive the browser. */
function prepareProfile(profile: string): () => void {
  mkdirSync(join(profile, 'Default'), { recursive: true, mode: 0o700 })
  const inMemory = SESSION_FOLDERS.flatMap((name) => {
    const path = join(profile, 'Default', name)
    const leftover = unlessItFails(() => readlinkSync(path))
    for (const old of [leftover, path]) if (old) rmSync(old, { recursive: true, force: true })
    const folder = unlessItFails(folderInMemory)
    if (folder) symlinkSync(folder, path)
    else writeFileSync(path, '')
    return folder ?? []
  })
  try {
    writeFileSync(join(profile, 'Default', 'Preferences'), JSON.stringify(PREFERENCES), { flag: 'wx' })
  } catch {
    // The file exists since the first start, and the browser keeps it.
  }
  // Each start leaves 4 MB of measurements, which nobody reads.
  const leftovers = [...inMemory, join(profile, 'BrowserMetrics'), join(profile, 'BrowserMetrics-spare.pma')]
  return () => leftovers.forEach((path) => rmSync(path, { recursive: true, force: true }))
}

/**
 * The browser gets a place for its sessions that no other user can read and that never reaches a disk. Without one, a
 * file in place of the folder keeps it from saving; but it counts its failures, and writes the count to disk every ten
 * seconds.
 */
function folderInMemory(): string | undefined {
  const own = process.env['XDG_RUNTIME_DIR']
  return own && statfsSync(own).type === TMPFS ? mkdtempSync(join(own, 'browser-sessions-')) : undefined
}

function unlessItFails<Result>(work: () => Result): Result | undefined {
  try {
    return work()
  } catch {
    return undefined
  }
}

function lastLines(child: ChildProcess): () => string {
  let last = ''
  child.stderr?.on('data', (data: Buffer) => (last = (last + data.toString()).slice(-2000)))
  return () => {
    // The last lines come from helper processes that have lost the browser. The cause is in a line before them.
    const lines = last
      .trim()
      .split('\n')
      .filter((line) => !line.includes('Broken pipe'))
    // Debian starts the browser by a script, which may have complaints of its own.
    const own = lines.filter((line) => line.startsWith('['))
    return (own.length > 0 ? own : lines).slice(-2).join('\n')
  }
}
