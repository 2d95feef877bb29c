import { hostname } from 'node:os'
import { join } from 'node:path'
import { EVENT_CHANNELS, INVOKE_CHANNELS, SEND_CHANNELS } from '#contract/ipc/channels'
import { RENDERER_CSP } from '#core-model/csp'
import { createLogger } from '#core-model/logger'
import { bridgeScript } from '../../bridge/bridge.ts'
import { createShell } from '../../desktop/chromium-shell.ts'
import type { ShellWindow } from '../../desktop/desktop-shell.ts'
import { AppContainer } from '../container/container.ts'
import { resolveCoreBinary } from '../core/binary.ts'
import { Sidecar } from '../core/sidecar.ts'
import { registerAllHandlers } from '../handlers/register.ts'
import { EventBus } from '../ipc/event-bus.ts'
import { Router } from '../ipc/router.ts'
import { parseSmokeMode, runSmokeTest } from './smoke.ts'

const MIN_WINDOW = { width: 900, height: 600 }
const DEFAULT_WINDOW = { width: 1280, height: 800 }
const PAGE_ROOT = 'dist/renderer'

const log = createLogger('main')

/** Brings the application up; answers once its first window is open. */
export async function start(appRoot: string, args: string[]): Promise<void> {
  const smokeMode = parseSmokeMode(args)
  const profileDir = process.env['VELMARCH_PROFILE_DIR']
  const shell = createShell({
    name: 'velmarch',
    resources: join(appRoot, 'resources'),
    ...(profileDir && { userData: profileDir }),
  })
  // A self-check may run beside a running instance.
  if (smokeMode === 'off' && !(await shell.claimInstance(args))) shell.exit(0)

  const { env, platform, arch } = process
  const location = { env, isPackaged: false, resourcesPath: shell.folder('resources'), appRoot, platform, arch }
  const sidecar = new Sidecar({ binPath: resolveCoreBinary(location) })
  const events = new EventBus(
    () =>
      shell.windows().map((window) => ({
        pageId: window.pageId,
        isFocused: window.state().focused,
        send: (channel, ...message) => window.send(channel, ...message),
      })),
    () => false,
  )
  const container = new AppContainer({
    appVersion: '0.1.0',
    platform: 'linux',
    deviceName: hostname(),
    core: sidecar,
    events,
  })
  const router = new Router()
  registerAllHandlers(router, container)
  router.attach(shell, ({ frame }) => frame.isTop)

  shell.on('pageGone', (pageId) => void container.closeSessionsOwnedBy(pageId))
  shell.on('secondInstance', () => void openWindow())
  shell.on('allClosed', () => shell.quit())
  let isStopped = false
  shell.on('beforeQuit', (quit) => {
    if (isStopped) return
    quit.hold()
    isStopped = true
    void stop().finally(() => shell.quit())
  })

  await shell.start({
    pageRoot: join(appRoot, PAGE_ROOT),
    entry: 'index.html',
    bridgeScript: bridgeScript({ invoke: INVOKE_CHANNELS, send: SEND_CHANNELS, event: EVENT_CHANNELS }),
    policy: RENDERER_CSP,
    allowedPermissions: ['clipboard-sanitized-write'],
  })
  const window = await openWindow()

  if (smokeMode === 'off') return
  const status = await runSmokeTest({
    run: (script) => window.run(script),
    coreHello: async () => {
      await sidecar.client()
      return sidecar.coreVersion ?? 'unknown'
    },
    log: (line) => console.log(line),
  })
  await sidecar.stop()
  shell.exit(status)

  async function openWindow(): Promise<ShellWindow> {
    const window = await shell.createWindow({
      bounds: DEFAULT_WINDOW,
      min: MIN_WINDOW,
      title: 'Velmarch',
      chrome: 'system',
      background: '#111318',
      query: { chrome: 'system' },
    })
    window.on('closed', () => void container.closeSessionsOwnedBy(window.pageId))
    return window
  }

  async function stop(): Promise<void> {
    try {
      await container.close()
      await sidecar.stop()
    } catch (error) {
      log.error('stopping failed', { error })
    }
  }
}
