/*
 * Tests SystemNotifier against a fake system that keeps shown notifications in an array. Each
 * entry has its own listeners, so a test plays the system's part by emitting 'show', 'failed',
 * 'close' or 'click' on it. Clicks that the notifier passes on end up in a list of ids.
 */
import { expect, test, vi } from 'vitest'
import type { NotificationOptions } from '../../desktop/desktop-shell.ts'
import { Listeners } from '../../desktop/listeners.ts'
import { SystemNotifier } from './system-notifier.ts'

/** A notifier and what is on screen. A notification appears when the test says so. */
function open(isSupported = true) {
  const screen: { options: NotificationOptions; events: Listeners<Record<string, (error?: string) => void>> }[] = []
  const clicked: string[] = []
  const system = {
    supported: () => isSupported,
    create: (options: NotificationOptions) => {
      // The entry gets its listeners at creation but joins the screen only in `show()`, as the
      // notifier attaches its listeners between the two.
      const entry = { options, events: new Listeners<Record<string, (error?: string) => void>>() }
      return {
        on: (event: string, listener: (error?: string) => void) => entry.events.on(event, listener),
        show: () => void screen.push(entry),
        close: () => void screen.splice(screen.indexOf(entry), 1),
      }
    },
  }
  const notifier = new SystemNotifier(system, (id) => clicked.push(id))
  const show = (id: string, title = id) =>
    notifier.show({ id, title, body: '', silent: false, sticky: false, severity: 'error' })
  return { notifier, show, screen, clicked, titles: () => screen.map(({ options }) => options.title) }
}

test('a newer notification with the same id replaces the old one, and stays when that closes', async () => {
  const { notifier, show, screen, clicked, titles } = open()
  // Not awaited: the notifier runs up to its wait for an outcome at once, so the entry is already
  // on screen in the next line.
  void show('a', 'old')
  const old = screen[0]!
  void show('a', 'new')
  expect(titles()).toEqual(['new'])
  // A late close of the replaced notification must not make the notifier forget the new one, or
  // the click below would be dropped.
  old.events.emit('close')
  screen[0]!.events.emit('click')
  expect(clicked).toEqual(['a'])
  void show('b')
  notifier.dismiss('b')
  expect(titles()).toEqual(['new'])
})

test('the oldest notification is removed when there are too many', () => {
  const { show, titles } = open()
  // Ids 0 to 32 are 33 notifications. The last exceeds the limit of 32, so '0' is closed and '1'
  // becomes the oldest.
  for (let id = 0; id < 33; id++) void show(`${id}`)
  expect([titles().length, titles()[0]]).toEqual([32, '1'])
})

test('the result tells what the system did with the notification', async () => {
  vi.useFakeTimers()
  const { show, screen } = open()
  const answers = ['shown', 'refused', 'silent'].map((id) => show(id))
  screen[0]!.events.emit('show')
  screen[1]!.events.emit('failed', 'No')
  // Only the third notification is still without an answer, so the timeout settles it as 'sent'.
  vi.advanceTimersByTime(1500)
  vi.useRealTimers()
  const outcomes = [{ outcome: 'shown' }, { outcome: 'failed', detail: 'No' }, { outcome: 'sent' }]
  expect(await Promise.all(answers)).toEqual(outcomes)
  expect(await open(false).show('a')).toEqual({ outcome: 'unsupported' })
})
