// Somebody types a line without a pause right after opening, closing or changing a terminal, after unlocking, or while a
// question opens, with real keys of six keyboards, on lines of 0 to 600 ms. Each must run once and whole in the terminal
// that was meant, or nowhere, and answer no question. Pass a seed as argument to repeat a run; VELMARCH_LINES sets the
// number of lines. Needs root, xdotool, setxkbmap and xclip.
import assert from 'node:assert/strict'
import { execFileSync } from 'node:child_process'
import { chmodSync, readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { setTimeout as delay } from 'node:timers/promises'
import { invokeIn, startApplication, TEST_PASSPHRASE } from '../../test/application/application.ts'
import buildPage from '../../test/application/build-page.ts'
import { loaded, showHosts, shows } from '../../test/application/window-steps.ts'
import { xdo } from '../../test/desktop/person.ts'
import { hostIn } from '../../test/profile/records.ts'
import { startFarLine } from '../../test/servers/servers.ts'
import { homeOf, startSshServer, TEST_PASSWORD } from '../../test/servers/sshd.ts'
import { random } from '../shared/random.ts'

const LINES = Number(process.env['VELMARCH_LINES'] ?? 20)
const ROUND_TRIPS_MS = [0, 80, 200, 600]
/** Long enough for a line that was typed ahead on the slowest connection. */
const SETTLED_MS = 6000
/** No prompt names its host, so closing a terminal has to ask. */
const BASHRC = `export LC_ALL=C.UTF-8\nPS1='\\w \\$ ' HISTFILE= PROMPT_COMMAND='history 1 >> ~/ran'\n`

/** What has to be pressed for a character. */
const KEYBOARDS: Record<string, Record<string, string>> = {
  br: { '~': 'dead_tilde space', é: 'dead_acute e', ã: 'dead_tilde a' },
  ch: { '~': 'dead_tilde space', '^': 'dead_circumflex space', é: 'dead_acute e' },
  de: { '^': 'dead_circumflex space', ä: 'adiaeresis' },
  es: { á: 'dead_acute a', ñ: 'ntilde' },
  fr: { ê: 'dead_circumflex e', é: 'eacute' },
  jp: { '^': 'asciicircum', _: 'underscore' },
}

/** Ended with Ctrl+C before the judgement. */
const RUNNING = 'sleep 99'

interface Action {
  /** Leads to the other terminal, which is already open unless this opens it. */
  leads?: 'there' | 'anew'
  /** Opens a question, which must stay. */
  asks?: boolean
  prepare?: () => Promise<unknown>
  act: (other: string, pace: number) => Promise<void>
}

const ACTIONS: Record<string, Action> = {
  close: { leads: 'there', act: () => xdo('key ctrl+shift+w') },
  next: { leads: 'there', act: () => xdo('key ctrl+shift+Tab') },
  open: { leads: 'anew', act: (other, pace) => xdo('key ctrl+k sleep 0.1', ...keysFor(other, pace)) },
  unlock: {
    prepare: () => invokeIn(page, 'lock.lockNow'),
    act: (_, pace) => xdo(...keysFor(TEST_PASSPHRASE, pace)),
  },
  'close what runs': {
    asks: true,
    leads: 'there',
    prepare: () => xdo(...keysFor(RUNNING, 50), 'sleep 2'),
    act: () => xdo('key ctrl+shift+w'),
  },
  'paste lines': {
    asks: true,
    prepare: async () =>
      execFileSync('xclip', ['-selection', 'clipboard'], { input: 'one\ntwo\n', stdio: ['pipe', 'ignore', 'ignore'] }),
    act: () => xdo('key ctrl+shift+v'),
  },
}

const pick = <Value>(values: readonly Value[]): Value => values[random(values.length)]!

buildPage()
const servers = await Promise.all([startSshServer(), startSshServer()])
// Composes like a desktop without an input method.
const application = await startApplication(undefined, { GTK_IM_MODULE: 'gtk-im-context-simple' })
const { page } = application
const labels = ['left', 'right']
const ranFiles = servers.map((server) => join(homeOf(server), 'ran'))
try {
  const [vault] = await invokeIn(page, 'vaults.list')
  for (const [at, server] of servers.entries()) {
    for (const name of ['.bashrc', '.bash_profile']) writeFileSync(join(homeOf(server), name), BASHRC)
    writeFileSync(ranFiles[at]!, '')
    chmodSync(ranFiles[at]!, 0o666)
    const roundTripMs = pick(ROUND_TRIPS_MS)
    console.log(`${labels[at]}: ${roundTripMs} ms`)
    const { port: sshPort } = await startFarLine(server.port, roundTripMs)
    const config = { sshPort, username: server.username, password: TEST_PASSWORD }
    const entity = hostIn(vault!, { label: labels[at]!, address: server.host, config })
    await invokeIn(page, 'entities.save', { entity })
  }
  await invokeIn(page, 'lock.setPin', { pin: TEST_PASSPHRASE })
  await loaded(page)
  for (const label of labels) {
    await showHosts(page)
    await page.getByRole('main').getByText(label, { exact: true }).first().dblclick()
    await page.getByRole('button', { name: 'Trust & Continue' }).click()
    await shows(page, '$')
  }

  let nowhere = 0
  for (let round = 0; round < LINES; round++) nowhere += Number(!(await typeLine(round)))
  console.log(`${LINES} lines, ${nowhere} of them nowhere, none halved, doubled or in another terminal`)
} finally {
  await application.end()
  await Promise.all(servers.map((server) => server.stop()))
}
process.exit()

/** Returns whether the line ran. */
async function typeLine(round: number): Promise<boolean> {
  const [layout, keys] = pick(Object.entries(KEYBOARDS))
  const text = Array.from({ length: 3 }, () => pick(Object.keys(keys))).join('')
  const line = `echo ${round} ${text} end`
  const [here, other] = pick([labels, labels.toReversed()])
  const pace = 50 + random(70)
  const [name, { leads, asks, prepare, act }] = pick(Object.entries(ACTIONS))
  await closeAll()
  if (leads !== 'anew') await open(other!)
  await open(here!)
  ranFiles.forEach((file) => writeFileSync(file, ''))

  execFileSync('setxkbmap', [layout])
  // The browser reads the new layout only when it has time.
  await delay(1000)
  await prepare?.()
  await act(other!, pace)
  await delay(pick([0, 30, 100, 250, 500]))
  await xdo(...keysFor(line, pace, keys))
  await delay(SETTLED_MS)
  if (asks) {
    const isOpen = await page.evaluate(`document.activeElement.closest('desktop-layer, [role=dialog]') !== null`)
    assert.ok(isOpen, `${name}: the line has answered`)
    await xdo('key Escape sleep 1 key ctrl+c')
    await delay(SETTLED_MS)
  }

  const found = ranFiles.flatMap((file, at) => linesIn(file).map((one) => `${labels[at]}: ${one}`))
  console.log(`${name}, ${layout}, ${pace} ms a key: ${found.join(' | ') || 'nowhere'}`)
  const expected = `${leads ? other : here}: ${line}`
  assert.ok(found.length === 0 || (!asks && found.length === 1 && found[0] === expected), expected)
  return found.length > 0
}

/** The commands of a history, in which an empty line repeats the last entry. */
function linesIn(file: string): string[] {
  const entries = new Set(readFileSync(file, 'utf8').split('\n').filter(Boolean))
  return Array.from(entries, (entry) => entry.replace(/^ *\d+ +/, '')).filter((line) => line !== RUNNING)
}

/** The arguments for typing a line and Enter. */
function keysFor(line: string, pace: number, keys: Record<string, string> = {}): (string | number)[] {
  const pressed = Array.from(line, (character) => keys[character] ?? (character === ' ' ? 'space' : character))
  return ['key --delay', pace, ...pressed, 'Return']
}

async function closeAll(): Promise<void> {
  const tabs = page.getByRole('tab')
  for (let left = (await tabs.count()) - 1; left >= 0; left--) {
    await tabs.first().click()
    await page.keyboard.press('Control+Shift+W')
    await page.waitForFunction((count) => document.querySelectorAll('[role=tab]').length === count, left)
  }
}

async function open(label: string): Promise<void> {
  await showHosts(page)
  await page.getByRole('main').getByText(label, { exact: true }).first().dblclick()
  await page.getByRole('tab', { name: label, selected: true }).waitFor()
  await shows(page, '$')
}
