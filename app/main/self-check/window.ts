import { setTimeout as sleep } from 'node:timers/promises'
import { VELMARCH_BRIDGE_KEYS } from '../../bridge/bridge.ts'
import type { ShellWindow, WindowOptions } from '../../desktop/desktop-shell.ts'
import { customChrome } from '../windows/chrome.ts'

const WAIT_MS = 15_000
const POLL_MS = 100

/** The quotes in the command make the shell's output differ from the echo of the command. */
const ASK_A_SHELL = `new Promise((resolve, reject) => {
  const decoder = new TextDecoder()
  let output = ''
  velmarch.on('session.data', ({ sessionId, data }) => {
    if (output === '') velmarch.send('session.write', { sessionIds: [sessionId], data: 'echo smoke-"ok"\\r' })
    output += decoder.decode(data, { stream: true })
    if (output.includes('smoke-ok')) resolve(null)
  })
  velmarch
    .invoke('session.open', { target: { local: {} }, protocol: 'local', cols: 80, rows: 24, paneId: 'smoke' })
    .then(({ error }) => error && resolve(error.message), reject)
  setTimeout(() => resolve('it printed ' + JSON.stringify(output)), ${WAIT_MS})
})`

/** Waits until the page has drawn its frame. Returns the names that its bridge has. */
export async function checkRenderer(window: Pick<ShellWindow, 'run'>, waitMs = WAIT_MS): Promise<string> {
  // A page that is still loading cannot be asked.
  const isDrawn = () => window.run(`document.querySelector('[data-testid=sidebar]') !== null`).catch(() => false)
  for (const end = Date.now() + waitMs; !(await isDrawn()); await sleep(POLL_MS))
    if (Date.now() > end) throw new Error('renderer did not render the app frame')

  const expected = VELMARCH_BRIDGE_KEYS.toSorted().join(',')
  const found = String(await window.run(`Object.keys(globalThis.velmarch ?? {}).sort().join(',')`))
  if (found !== expected) throw new Error(`window.velmarch exposes [${found}], expected [${expected}]`)
  return expected
}

/** Checks the whole path from the page through the bridge and the core to a local shell and back. */
export async function checkShell(window: Pick<ShellWindow, 'run'>): Promise<void> {
  const problem = await window.run(ASK_A_SHELL)
  if (typeof problem === 'string') throw new Error(`the local shell did not answer: ${problem}`)
}

/** Describes the window that these options would make, in a line. Throws with everything that is wrong with them. */
export function checkChromeOptions(platform: string, { chrome, bounds, min }: WindowOptions): string {
  const { width = 0, height = 0 } = bounds ?? {}
  const [size, least] = [`${width}x${height}`, `${min.width}x${min.height}`]
  const problems: string[] = []
  if (!(min.width > 0 && min.height > 0 && width >= min.width && height >= min.height))
    problems.push(`size ${size} under the minimum ${least}`)
  if (chrome !== 'system' && chrome !== customChrome(platform)) problems.push(`${STYLES[chrome].home}, not ${platform}`)
  if (problems.length > 0) throw new Error(`window options for ${platform}/${chrome}: ${problems.join('; ')}`)
  return `${platform}/${chrome}: ${chrome === 'system' ? 'the system frame' : STYLES[chrome].frame}; ${size}, at least ${least}`
}

const STYLES = {
  overlay: { home: 'the overlay frame is for Windows', frame: 'titleBarStyle=hidden, native buttons' },
  inset: { home: 'the inset frame is for macOS', frame: 'titleBarStyle=hiddenInset' },
  frameless: { home: 'the frameless window is for Linux', frame: 'frame=false, the bar draws its own buttons' },
}
