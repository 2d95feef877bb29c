import { deepEqual, equal } from 'node:assert/strict'
import { mkdtemp, rm } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { onTestFinished } from 'vitest'
import type { EventChannel, InvokeChannel, SendChannel } from '#contract/ipc/channels'
import type { InvokeAnswer, InvokePayload } from '#contract/ipc/invoke'
import type { EventPayload, SendPayload } from '#contract/ipc/messages'
import { internalError } from '#core-model/errors'
import type { ConfigOverrides } from '#core-model/hosts/host-config'
import type { Host } from '#core-model/hosts/hosts'
import { sessionHooks } from '#sessions/session/hooks'
import type { Session } from '#sessions/session/session'
import { memoryProtocols } from '#sessions/links'
import type { AppContainer } from '../../app/main/container/container.ts'
import type { AppContainerOptions } from '../../app/main/context/options.ts'
import { Sidecar } from '../../app/main/sidecar/sidecar.ts'
import type { Router } from '../../app/main/ipc/router.ts'
import { AppLogFile } from '../../app/main/log/log-file.ts'
import { LoopWatch } from '../../app/main/log/loop-watch.ts'
import { readLaunch } from '../../app/main/shell/launch.ts'
import { MainProcess } from '../../app/main/shell/main-process.ts'
import { WindowChrome } from '../../app/main/windows/window-chrome.ts'
import { CORE_BINARY } from '../core/core.ts'
import { MemoryDesktop, type MemoryWindow } from '../desktop/memory-desktop.ts'
import { CHEAP_KDF } from '../profile/profile.ts'
import { eventually, hostRecords } from '../core/sessions.ts'
import type { SshServer } from '../servers/sshd.ts'

export const LOCAL_SHELL = { target: { local: {} }, protocol: 'local', paneId: 'pane', cols: 80, rows: 24 } as const

/** A simulated window: sends requests and messages, and records the events that it gets. */
export class TestWindow {
  readonly pageId: number
  /** The underlying window, to close or reload it, or to check the calls on it. */
  readonly frame: MemoryWindow
  readonly #router: Router

  constructor(frame: MemoryWindow, router: Router) {
    this.pageId = frame.pageId
    this.frame = frame
    this.#router = router
  }

  /** All events so far, in order. */
  get events(): { event: EventChannel; payload: unknown }[] {
    return this.frame.messages.map(([event, payload]) => ({ event: event as EventChannel, payload }))
  }

  /** Sends a request. An error is thrown in the form that a page gets. */
  readonly invoke = async <C extends InvokeChannel>(channel: C, input?: InvokePayload<C>): Promise<InvokeAnswer<C>> => {
    const result = await this.#router.dispatchInvoke(channel, input, { senderId: this.pageId })
    if (!result.ok) throw internalError(result.error.code, result.error.message, result.error.details)
    return result.value as InvokeAnswer<C>
  }

  /** Returns whether a handler accepted it. */
  readonly send = <C extends SendChannel>(channel: C, payload: SendPayload<C>): Promise<boolean> =>
    this.#router.dispatchSend(channel, payload, { senderId: this.pageId })

  readonly heard = <E extends EventChannel>(name: E): EventPayload<E>[] =>
    this.events.filter(({ event }) => event === name).map(({ payload }) => payload as EventPayload<E>)

  /** The first matching event, whether it has already arrived or is still to come. */
  readonly until = <E extends EventChannel>(
    name: E,
    matches: (payload: EventPayload<E>) => boolean = () => true,
  ): Promise<EventPayload<E>> => eventually(() => this.heard(name).find(matches))
}

/** The application with its first window's methods. */
export interface TestContainer extends Pick<TestWindow, 'invoke' | 'send' | 'heard' | 'until'> {
  /** The folder for user data, which is also the home folder. */
  dir: string
  /** The current container. */
  readonly container: AppContainer
  desktop: MemoryDesktop
  router: Router
  sidecar: Sidecar
  window: TestWindow
  openWindow: () => Promise<TestWindow>
  /** Quits the application. A folder passed by the test is kept. */
  close: () => Promise<void>
}

export interface TestOptions extends Partial<AppContainerOptions> {
  /** Pass the folder of an earlier run to start again with its data. */
  dir?: string
  /** Without a keyring, a profile waits for its passphrase. */
  hasKeyring?: boolean
  args?: string[]
  /** The folder through which the command line finds it. */
  cliDir?: string
}

/**
 * Starts the whole main process with the real core on a simulated desktop, and opens the first window. Close it when
 * done.
 */
export async function startContainer(options: TestOptions = {}): Promise<TestContainer> {
  const dir = options.dir ?? (await mkdtemp(join(tmpdir(), 'velmarch-')))
  const { main, desktop, sidecar } = await makeMainProcess(dir, options)
  await main.start([options.args ?? []])
  const detachedSessions = watchSessions(main.profile.container)
  await main.openFirstWindow()

  const newest = () => new TestWindow(desktop.windows().at(-1)!, main.router)
  const window = newest()
  const { invoke, send, heard, until } = window
  return {
    dir,
    get container() {
      return main.profile.container
    },
    desktop,
    router: main.router,
    sidecar,
    window,
    invoke,
    send,
    heard,
    until,
    openWindow: () => main.windows.openWindow().then(newest),
    async close() {
      try {
        detachedSessions()
      } finally {
        if (!desktop.isQuitting) desktop.quit()
        await desktop.ended
        if (!options.dir) await rm(dir, { recursive: true, force: true })
      }
      deepEqual(detachedSessions().flatMap(listenedHooks), [], 'something still follows a closed session')
    },
  }
}

/** Returns the closed sessions of a container, and fails if the bridge still has the stream of one of them. */
function watchSessions({ bridge, on }: AppContainer): () => Session[] {
  const closed: Session[] = []
  on('sessionsMade', ({ manager }) => {
    manager.onSession((session) => session.hooks.removed.on(() => closed.push(session)))
  })
  return () => {
    for (const { id } of closed) {
      const hooks = sessionHooks()
      bridge.attach({ id, hooks })
      equal(hooks.data.listenerCount, 1, 'the bridge still has the stream of a closed session')
      bridge.detach(id)
      equal(hooks.data.listenerCount, 0, 'the bridge still follows a session that it has detached')
    }
    return closed
  }
}

/** The names of the hooks that something still listens to. */
function listenedHooks({ hooks }: Session): string[] {
  return Object.entries(hooks).flatMap(([name, { listenerCount }]) => (listenerCount > 0 ? name : []))
}

/** The start options of a run from source, without arguments. */
export const START = { args: [], env: {}, isPackaged: false, appRoot: join(import.meta.dirname, '../..') }

/** Like `startContainer`, but closed after the test. */
export async function containerForTest(options?: TestOptions): Promise<TestContainer> {
  const main = await startContainer(options)
  onTestFinished(() => main.close())
  return main
}

/** Creates the main process without starting it. */
export async function makeMainProcess(dir: string, { hasKeyring = true, cliDir, ...options }: TestOptions = {}) {
  const desktop = Object.assign(new MemoryDesktop(dir), { hasKeyring })
  const launch = readLaunch({ ...START, env: { VELMARCH_TITLEBAR: 'custom' } })
  const sidecar = new Sidecar({ binPath: CORE_BINARY })
  const main = new MainProcess({
    launch,
    desktop,
    chrome: await WindowChrome.decide(desktop, launch),
    sidecar,
    appLog: new AppLogFile(join(dir, 'logs')),
    loop: new LoopWatch(() => {}),
    cliDir,
    container: {
      home: dir,
      isRoot: false,
      protocols: memoryProtocols(),
      kdf: { secrets: CHEAP_KDF, lock: CHEAP_KDF },
      ...options,
    },
  })
  return { main, desktop, sidecar }
}

/** Saves a host that logs in with the server's key, and trusts the server. Its host key must be new. */
export async function addTrustedHost(main: TestContainer, server: SshServer, config?: ConfigOverrides): Promise<Host> {
  const { entities, vaults } = main.container.app
  const { key, host } = hostRecords(server, await vaults.personal(), config)
  for (const record of [key, host]) await entities.save(record)
  const connected = (await main.container.sessions()).withHostConnection(host.id, async () => {})
  const { promptId } = await main.until('prompt.request', ({ kind }) => kind === 'hostkey-new')
  await main.send('prompt.respond', { promptId, kind: 'hostkey-new', response: { accept: true } })
  await connected
  return host
}
