import { expect, test, vi } from 'vitest'
import { render, renderHook } from 'vitest-browser-react'
import { installFakeBridge } from '../../../test/window/bridge.ts'
import { resetStores, LOCKED, UNLOCKED } from '../../../test/window/frame.tsx'
import { LOCK_ROOT_ATTR, useInertBehind } from '../frame/inert.ts'
import { requestIntent, useScreenIntent } from './intents.ts'
import { applyLockState } from './lock.ts'
import { followNotifications, notifications, useNotificationsStore } from './notifications.ts'

test('notifications are gone under the lock and back after it; triggers are asked for once', async () => {
  resetStores()
  const main = installFakeBridge({
    'notifications.list': () => ({ items: [], unread: 3 }),
    'notifications.triggers': () => ['bell'],
  })
  const unread = () => useNotificationsStore.getState().unread
  for (const _ of [1, 2]) {
    followNotifications()
    notifications.loadTriggers('s')
  }
  await expect.poll(useNotificationsStore.getState).toMatchObject({ unread: 3, triggers: { s: ['bell'] } })
  expect([main.asked('notifications.list').length, main.asked('notifications.triggers').length]).toEqual([1, 1])
  applyLockState(LOCKED)
  expect(unread()).toBe(0)
  applyLockState(UNLOCKED)
  await expect.poll(unread).toBe(3)
})

test('the last intent waits until its screen can act, and is handled once', async () => {
  requestIntent('hosts', { newHost: true })
  requestIntent('hosts', { select: 'web' })
  const handled = vi.fn()
  const { rerender } = await renderHook((isLoaded = false) =>
    useScreenIntent('hosts', (intent) => Boolean(isLoaded) && handled(intent)),
  )
  await rerender(true)
  await rerender(true)
  expect(handled.mock.calls).toEqual([[{ select: 'web' }]])
})

test('what lies behind the lock is inert, also what comes later, and gets its own state back', async () => {
  const { rerender } = await renderHook((locked = false) => useInertBehind(Boolean(locked)))
  const add = async () => (await render(null)).container
  const [plain, inert, cover] = [await add(), await add(), await add()]
  inert.inert = true
  cover.setAttribute(LOCK_ROOT_ATTR, '')
  await rerender(true)
  const late = await add()
  const states = () => [plain, inert, cover, late].map((element) => `${element.inert} ${element.ariaHidden}`)
  expect(states()).toEqual(['true true', 'true true', 'false null', 'true true'])
  await rerender(false)
  expect(states()).toEqual(['false null', 'true null', 'false null', 'false null'])
})
