/*
 * Runs the application's main process inside a test, with plain objects in the place of browser
 * windows. A request goes from a window through the shared router to the registered handlers, with
 * the window's page id as its sender. Events take the way back: the event bus asks for the current
 * windows and pushes each payload into their `events`, where `heard` and `until` look for it. The
 * container depends on a core that the sidecar spawns, so a test has to call `close` to end both
 * and remove the folder.
 */
import { mkdtemp, rm } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { vi } from 'vitest'
import type { EventChannel, InvokeChannel, SendChannel } from '#contract/ipc/channels'
import type { InvokeAnswer, InvokePayload } from '#contract/ipc/invoke'
import type { EventPayload, SendPayload } from '#contract/ipc/messages'
import { VelmarchError } from '#core-model/errors'
import { AppContainer } from '../app/main/container/container.ts'
import type { AppContainerOptions } from '../app/main/container/options.ts'
import { Sidecar } from '../app/main/core/sidecar.ts'
import { spawnStdioTransport } from '../app/main/core/transport.ts'
import { registerAllHandlers } from '../app/main/handlers/register.ts'
import { EventBus } from '../app/main/ipc/event-bus.ts'
import { Router } from '../app/main/ipc/router.ts'
import { CORE_BINARY } from './core.ts'

/** A window as the main process knows it: it asks, sends, and keeps what it hears. */
export class TestWindow {
  readonly pageId: number
  /** All that it has heard, in order. */
  readonly events: { event: EventChannel; payload: unknown }[] = []
  readonly #router: Router

  constructor(pageId: number, router: Router) {
    this.pageId = pageId
    this.#router = router
  }

  /** The answer; a failure is thrown as a page gets it. */
  readonly invoke = async <C extends InvokeChannel>(channel: C, input?: InvokePayload<C>): Promise<InvokeAnswer<C>> => {
    const result = await this.#router.dispatchInvoke(channel, input, { senderId: this.pageId })
    // The router reports a failure as a value, so it becomes an error again here, with its code
    // and details kept for the test to check.
    if (!result.ok) throw new VelmarchError(result.error.code, result.error.message, result.error.details)
    return result.value as InvokeAnswer<C>
  }

  /** Whether a handler took it. */
  readonly send = <C extends SendChannel>(channel: C, payload: SendPayload<C>): Promise<boolean> =>
    this.#router.dispatchSend(channel, payload, { senderId: this.pageId })

  /**
   * Takes nothing out of `events`, so `until` can be satisfied at once by an event from an earlier
   * step. Pass `matches` when a test needs a particular one.
   */
  readonly heard = <E extends EventChannel>(name: E): EventPayload<E>[] =>
    this.events.filter(({ event }) => event === name).map(({ payload }) => payload as EventPayload<E>)

  /** The first such event, heard already or still to come. */
  readonly until = <E extends EventChannel>(
    name: E,
    matches: (payload: EventPayload<E>) => boolean = () => true,
  ): Promise<EventPayload<E>> =>
    vi.waitUntil(() => this.heard(name).find(matches), { timeout: 20_000, interval: 10 }) as Promise<EventPayload<E>>
}

/** It asks and hears as its first window. */
export interface TestContainer extends Pick<TestWindow, 'invoke' | 'send' | 'heard' | 'until'> {
  dir: string
  container: AppContainer
  router: Router
  sidecar: Sidecar
  window: TestWindow
  openWindow(): Promise<TestWindow>
  close(): Promise<void>
}

/** The main process without a browser, in a folder of its own, with one window. Close it when done. */
export async function startContainer(options: Partial<AppContainerOptions> = {}): Promise<TestContainer> {
  const dir = await mkdtemp(join(tmpdir(), 'velmarch-'))
  const router = new Router()
  const windows: TestWindow[] = []
  const sidecar = new Sidecar({
    binPath: CORE_BINARY,
    // The environment given here replaces one in `rest`.
    spawn: (path, args, rest) =>
      spawnStdioTransport(path, args, { ...rest, env: { ...process.env, VELMARCH_NODE: process.execPath } }),
  })
  // Both arguments are functions because their values come later: windows opened afterwards are
  // included, and `container`, which itself needs this bus, is read only when the bus asks for the
  // lock.
  const events = new EventBus(
    () =>
      windows.map((window, index) => ({
        pageId: window.pageId,
        isFocused: index === 0,
        // `push` returns the new length, so the first event gives 1 > 0 and counts as delivered.
        send: (_channel, event, payload) => window.events.push({ event: event as EventChannel, payload }) > 0,
      })),
    (): boolean => container.isLocked(),
  )
  const container = new AppContainer({
    appVersion: '1.0.0',
    platform: 'linux',
    deviceName: 'test',
    core: sidecar,
    events,
    ...options,
  })
  registerAllHandlers(router, container)

  const openWindow = async (): Promise<TestWindow> => {
    // Ids count from 1, and windows are not removed from the list, so no id is used twice.
    const window = new TestWindow(windows.length + 1, router)
    windows.push(window)
    return window
  }
  const window = await openWindow()
  // The methods can be taken off the window because they are arrow functions and keep their
  // `this`.
  const { invoke, send, heard, until } = window
  const close = async () => {
    await container.close()
    await sidecar.stop()
    await rm(dir, { recursive: true, force: true })
  }
  return { dir, container, router, sidecar, window, openWindow, invoke, send, heard, until, close }
}
