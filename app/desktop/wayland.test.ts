import { readFile, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { afterAll, beforeAll, expect, test, vi } from 'vitest'
import { type PrivateDesktop, startDesktop } from '../../test/desktop/private-desktop.ts'
import { outputOfLines } from '../../test/desktop/program.ts'

const OPEN = `await shell.probeAbilities()
  await start()
  const window = await open()
  await new Promise((ready) => window.on('ready', ready))
  say([shell.can.has('frameless'), await window.run('document.title')])`

let desktop: PrivateDesktop
let weston: NodeJS.ProcessEnv
beforeAll(async () => {
  desktop = await startDesktop()
  const [config, told] = [join(desktop.home, 'weston.ini'), join(desktop.home, 'displays')]
  await desktop.install('tell', `echo "$WAYLAND_DISPLAY $DISPLAY" > ${told}`)
  await writeFile(config, `[autolaunch]\npath=${desktop.home}/bin/tell\n`)
  desktop.start('weston', '--backend=headless-backend.so', '--xwayland', `--config=${config}`)
  const displays = await vi.waitUntil(() => readFile(told, 'utf8').catch(() => ''), 20_000)
  const [WAYLAND_DISPLAY, DISPLAY] = displays.trim().split(' ')
  weston = { WAYLAND_DISPLAY, DISPLAY }
})
afterAll(() => desktop.end())

test.each([
  ['with', {}],
  ['without', { DISPLAY: undefined }],
])('under Weston %s Xwayland a window opens with a frame to move it', async (_, env) => {
  expect(await outputOfLines(OPEN, { ...weston, ...env })).toEqual([[false, 'Notes']])
})
