import { once } from 'node:events'
import { readdir, readFile, rm, writeFile } from 'node:fs/promises'
import { createServer } from 'node:net'
import { join } from 'node:path'
import { afterAll, beforeAll, expect, onTestFinished, test } from 'vitest'
import { type PrivateDesktop, run, soon, startDesktop } from '../../test/desktop/private-desktop.ts'
import { outputOfLines, startProgram, writeProgram } from '../../test/desktop/program.ts'
import { VirtualPointer } from '../../test/desktop/virtual-pointer.ts'

const OPEN = `await shell.probeAbilities()
  await start()
  const window = await open()
  await new Promise((ready) => window.on('ready', ready))
  say([shell.can.has('frameless'), await window.run('document.title')])`
const OPEN_FRAMELESS = `await start()
  const options = { title: '', chrome: 'frameless', background: '#000000', query: {} }
  const window = await shell.createWindow({ min: { width: 300, height: 200 }, ...options })
  await new Promise((ready) => window.on('ready', ready))
  await window.run("document.body.innerHTML = '<header style=height:99px;-webkit-app-region:drag>'")
  await window.run('new Promise((drawn) => requestAnimationFrame(() => requestAnimationFrame(drawn)))')
  say('shown')`
/** It refuses to run as root, and Xwayland admits only an account that has a name: nobody is one on every machine. */
const SWAY = process.getuid?.() === 0 ? ['unshare', '--map-user=65534', '--map-group=65534', 'sway'] : ['sway']

let desktop: PrivateDesktop
beforeAll(async () => {
  desktop = await startDesktop()
  await desktop.install('tell', `env > ${desktop.home}/told.part; mv ${desktop.home}/told.part ${desktop.home}/told`)
})
afterAll(() => desktop.end())

/** Returns the variables by which programs find the compositor. */
async function startCompositor(config: string, ...command: [string, ...string[]]): Promise<NodeJS.ProcessEnv> {
  const [file, told] = [join(desktop.home, 'compositor.conf'), join(desktop.home, 'told')]
  await writeFile(file, config)
  await rm(told, { force: true })
  const child = desktop.start(...command, `--config=${file}`)
  // One that is killed leaves the socket of its X display.
  onTestFinished(async () => {
    if (child.kill()) await once(child, 'exit')
  })
  const read = () => readFile(told, 'utf8').catch(() => '')
  await soon(read).toContain('WAYLAND_DISPLAY=')
  const text = await read()
  const names = ['WAYLAND_DISPLAY', 'DISPLAY', 'SWAYSOCK']
  return Object.fromEntries(names.map((name) => [name, new RegExp(`^${name}=(.*)`, 'm').exec(text)?.[1]]))
}

/** Weston skips X displays that are in use, but crashes where a killed one of another user has left its socket. */
async function occupyDeadDisplays(): Promise<void> {
  for (const name of await readdir('/tmp/.X11-unix')) {
    const display = createServer().on('error', () => {}) // It is alive.
    display.listen(`\0/tmp/.X11-unix/${name}`)
    onTestFinished(() => void display.close())
  }
}

function startSway(scale: number): Promise<NodeJS.ProcessEnv> {
  // With a border, a window that asks for the place where it is would move by the width of the border.
  const config = `output * resolution 1000x800 scale ${scale}
    for_window [class="notes"] floating enable, border none, resize set 400 300, move position 100 100
    exec ${desktop.home}/bin/tell\n`
  return startCompositor(config, 'env', 'WLR_BACKENDS=headless', 'WLR_RENDERER=pixman', ...SWAY)
}

test.each([
  ['with', ['--xwayland'], {}],
  ['without', [], { DISPLAY: undefined }],
])('under Weston %s Xwayland a window opens with a frame to move it', async (_, options, env) => {
  const config = `[autolaunch]\npath=${desktop.home}/bin/tell\n`
  await occupyDeadDisplays()
  const weston = await startCompositor(config, 'weston', '--backend=headless-backend.so', ...options)
  expect(await outputOfLines(OPEN, { ...weston, ...env })).toEqual([[false, 'Notes']])
})

test.each([
  [1, 'through X, without a frame', 'xwayland'],
  [1.5, 'through Wayland, where text is sharp', 'xdg_shell'],
])('on a screen scaled by %d, windows are shown %s', async (scale, _, shell) => {
  const sway = await startSway(scale)
  const { said } = startProgram(writeProgram(OPEN), sway)
  await soon(said).toEqual([[shell === 'xwayland', 'Notes']])
  // Through Wayland, a window appears only with its first picture.
  const tree = () => run('swaymsg', `--socket=${sway['SWAYSOCK']}`, '--type=get_tree')
  await soon(tree).toContain(`"shell": "${shell}"`)
})

test('a compositor that places windows by itself lets a frameless one be dragged', async () => {
  const sway = await startSway(1)
  const pointer = await VirtualPointer.plugIn(join(desktop.home, sway['WAYLAND_DISPLAY']!))
  onTestFinished(() => pointer.unplug())
  const { said } = startProgram(writeProgram(OPEN_FRAMELESS), sway)
  await soon(said).toEqual(['shown'])
  const left = async () => {
    const tree = await run('swaymsg', `--socket=${sway['SWAYSOCK']}`, '--type=get_tree')
    return Number(/"type": "floating_con",[^]*?"rect": \{\s*"x": (\d+)/.exec(tree)?.[1])
  }
  await soon(left).toBe(100)

  let x = 0.2
  pointer.moveTo(x, 0.2)
  pointer.press(true)
  await soon(() => {
    pointer.moveTo((x += 0.01), 0.2)
    return left()
  }).toBeGreaterThan(200)
})
