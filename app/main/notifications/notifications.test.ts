import { expect, test, vi } from 'vitest'
import type { NotifyTrigger } from '#core-model/notifications/notifications'
import type { NotificationOptions, ShellNotification } from '../../desktop/desktop-shell.ts'
import { Listeners } from '../../desktop/listeners.ts'
import { containerForTest, LOCAL_SHELL, type TestContainer, type TestOptions } from '../../../test/main/container.ts'

const PIN = '4711'

/** The system's list of notifications, and the person who clicks there. */
class SystemList {
  readonly shown: { options: NotificationOptions; events: Listeners<Record<string, () => void>>; isOpen: boolean }[] =
    []
  supported = () => true
  create = (options: NotificationOptions): ShellNotification => {
    const events = new Listeners<Record<string, () => void>>()
    const entry = { options, events, isOpen: false }
    return {
      on: (event, listener) => events.on(event, listener),
      show: () => {
        entry.isOpen = true
        this.shown.push(entry)
        events.emit('show')
      },
      close: () => void (entry.isOpen = false),
    }
  }
  get titles() {
    return this.shown.map(({ options }) => options.title)
  }
}

async function start(options: TestOptions = {}) {
  const system = new SystemList()
  const main = await containerForTest({ notifications: system, ...options })
  return { system, main }
}

async function openShell(main: TestContainer, triggers: NotifyTrigger[]) {
  const { sessionId } = await main.invoke('session.open', LOCAL_SHELL)
  await main.until('session.state', ({ state }) => state === 'ready')
  expect(await main.invoke('notifications.setTriggers', { sessionId, triggers })).toEqual(triggers)
  return { sessionId, type: (data: string) => main.send('session.write', { sessionIds: [sessionId], data }) }
}

test('a bell in a hidden session is listed and told; a click brings its window, which opens it', async () => {
  const { system, main } = await start()
  const { sessionId, type } = await openShell(main, ['bell'])
  await main.invoke('notifications.attention', { sessionIds: ['another'], transfers: false })
  await type(String.raw`printf '\a'` + '\r')
  await vi.waitFor(() => expect(system.titles).toEqual(['Bell on Local terminal']), 20_000)
  const { items, unread } = await main.until('notifications.changed')
  expect([items.map(({ kind }) => kind), unread]).toEqual([['terminal.bell'], 1])

  main.window.frame.current.focused = false
  system.shown[0]!.events.emit('click')
  expect(main.window.frame.state().focused).toBe(true)
  expect(main.heard('notifications.activate')).toEqual([
    { id: items[0]!.id, action: 'open-session', source: { sessionId } },
  ])
  expect((await main.invoke('notifications.list')).unread).toBe(0)
})
