/*
 * These browser tests run the window's stores and hooks against a fake bridge that plays the main
 * process. Most steps change a store or rerender a hook, then read what the store holds, what the
 * page shows or which requests the bridge recorded. Stores live as long as their module, so tests
 * undo what they start, either in their last steps or through onTestFinished. Results that arrive
 * later are polled for.
 */
import { QueryClient, QueryClientProvider } from '@tanstack/react-query'
import { expect, onTestFinished, test, vi } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import { render, renderHook } from 'vitest-browser-react'
import type { Vault } from '#core-model/records/entities'
import { vaultWith } from '../../../test/profile/records.ts'
import { installFakeBridge } from '../../../test/window/bridge.ts'
import { draw } from '../../../test/window/kit.tsx'
import { LOCK_ROOT_ATTR, useInertBehind } from '../frame/inert.ts'
import { applyLanguageChoice, i18n } from '../i18n/i18n.ts'
import { useVaults } from './entities.ts'
import { requestIntent, useScreenIntent } from './intents.ts'
import { reportActivity } from './lock.ts'
import { followNotifications, notifications, useNotificationsStore } from './notifications.ts'
import { withAnswer } from './session-answers.ts'

test('the triggers of a session are fetched once; nothing is left after notifications are no longer followed', async () => {
  const main = installFakeBridge({
    'notifications.list': () => ({ items: [], unread: 3 }),
    'notifications.triggers': () => ['bell'],
  })
  const stop = followNotifications()
  // Both calls happen before the first answer can arrive, so a request under way has to count as
  // fetched too.
  for (const _ of [1, 2]) notifications.loadTriggers('s')
  await expect.poll(useNotificationsStore.getState).toMatchObject({ unread: 3, triggers: { s: ['bell'] } })
  expect(main.asked('notifications.triggers')).toHaveLength(1)
  stop()
  // Stopping returns the store to its start: the 3 unread and the triggers of "s" are gone.
  expect(useNotificationsStore.getState()).toMatchObject({ unread: 0, loaded: false, triggers: {} })
})

// The browser provider makes real input, whose events are marked as trusted. Events from
// dispatchEvent never are.
test.each([
  ['a key', () => userEvent.keyboard('a')],
  ['a click', () => userEvent.click(document.body)],
  ['scrolling', () => userEvent.wheel(document.body, { delta: { y: 1 } })],
])('%s of a person is reported as activity, again and again, but no event of a script', async (_, act) => {
  const main = installFakeBridge({})
  onTestFinished(reportActivity())
  // They bubble, so listeners further up also get them, and the empty list below means that they
  // were ignored.
  for (const type of ['keydown', 'pointerdown', 'wheel'])
    document.body.dispatchEvent(new Event(type, { bubbles: true }))
  expect(main.sent('lock.activity')).toEqual([])
  await act()
  await expect.poll(() => main.sent('lock.activity')).toHaveLength(1)
  // One more act need not be reported at once, so it is repeated until the second report is there,
  // for at most 20 seconds.
  await vi.waitUntil(() => act().then(() => main.sent('lock.activity').length === 2), 20_000)
})

test('the newest intent waits until its screen can act, and is handled once', async () => {
  requestIntent('hosts', { newHost: true })
  requestIntent('hosts', { select: 'web' })
  const handled = vi.fn()
  // The callback returns false while not loaded, which leaves the intent waiting. Once loaded it
  // returns undefined, which uses the intent up, so the second rerender finds none.
  const { rerender } = await renderHook((isLoaded = false) =>
    useScreenIntent('hosts', (intent) => Boolean(isLoaded) && handled(intent)),
  )
  await rerender(true)
  await rerender(true)
  expect(handled.mock.calls).toEqual([[{ select: 'web' }]])
})

test('elements behind the lock are inert, even those added later, and return to their previous state', async () => {
  const { rerender } = await renderHook((locked = false) => useInertBehind(Boolean(locked)))
  const add = async () => (await render(null)).container
  const [plain, inert, cover] = [await add(), await add(), await add()]
  // This one is inert before the lock, so unlocking must not simply clear the flag everywhere.
  inert.inert = true
  cover.setAttribute(LOCK_ROOT_ATTR, '')
  await rerender(true)
  // Added when the lock is already on, so a single pass over the elements at locking would miss
  // it.
  const late = await add()
  const states = () => [plain, inert, cover, late].map((element) => `${element.inert} ${element.ariaHidden}`)
  expect(states()).toEqual(['true true', 'true true', 'false null', 'true true'])
  await rerender(false)
  // The second element stays inert as before, but loses the aria-hidden that the lock gave it.
  expect(states()).toEqual(['false null', 'true null', 'false null', 'false null'])
})

test('only the own vault that nobody renamed has a name in the language of the window', async () => {
  const own: Vault = { ...vaultWith('owner'), kind: 'personal', name: 'Personal' }
  // It has the same name as the own vault, so the name alone must not decide about the
  // translation.
  const team = { ...vaultWith('edit'), name: 'Personal' }
  installFakeBridge({ 'vaults.list': () => [own, { ...own, name: 'Home' }, team] })
  function Names() {
    return useVaults()
      .data?.map(({ name }) => name)
      .join()
  }
  await draw(
    <QueryClientProvider client={new QueryClient()}>
      <Names />
    </QueryClientProvider>,
  )
  await expect.element(page.getByText('Personal,Home,Personal')).toBeVisible()
  // Merges the text into the German bundle without replacing a key that is already there.
  i18n.addResourceBundle('de', 'common', { vault: { personal: 'Persönlich' } }, true, false)
  onTestFinished(() => applyLanguageChoice('en'))
  await i18n.changeLanguage('de')
  // The mounted component must follow the change of language by itself, as nothing draws it again
  // here.
  await expect.element(page.getByText('Persönlich,Home,Personal')).toBeVisible()
})

test('a window forgets what it knew of old sessions, except for what goes on', () => {
  let states: Record<string, string | null> = { recorded: 'since noon' }
  // Boolean tells which answers go on: null does not, "since noon" does. The oldest key is
  // therefore the one that must survive.
  for (let session = 0; session < 500; session++)
    states = withAnswer<string | null>(states, `s${session}`, null, Boolean)
  // Of 501 keys, 100 remain: "recorded" and 99 sessions, among them the newest.
  expect(Object.keys(states)).toHaveLength(100)
  expect(states).toMatchObject({ recorded: 'since noon', s499: null })
})
