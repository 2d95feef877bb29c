/*
 * Drives the tab bar in a real browser page, with mouse and keyboard, against a main process whose
 * requests and messages the tests can inspect. Most tests open named tabs with openTabs, act
 * through roles and labels, and then compare the titles in the store or the element that has the
 * focus. Changes that arrive later are polled or awaited. The recurring concerns are that no
 * session is closed by accident, that the keyboard ends up where the user expects it, and that
 * nothing moves below the pointer.
 */
import { expect, test } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import { seriousFindings } from '../../../../../test/window/axe.ts'
import { forThisTest } from '../../../../../test/window/frame.tsx'
import { QUICK, openWorkspace } from '../../../../../test/window/workspace.ts'
import { registerSessionMenuEntries } from '../../../workspace/session-menu-entries.ts'
import { setPendingConnect } from '../../../workspace/status.ts'
import { tabOps } from '../../../workspace/tab-ops.ts'
import { tabs } from '../../../workspace/tabs.ts'

/**
 * The match is exact because names overlap: "a" is also part of "database-01".
 */
const tab = (name: string) => page.getByRole('tab', { name, exact: true })
/** By its label, which a shortcut may follow. */
const item = (name: string) => page.getByRole('menuitem').filter({ has: page.getByText(name, { exact: true }) })
/**
 * Comes from the store, not the page, and in the order of the tabs. A tab with further panes is
 * listed as "a +1".
 */
const titles = () => tabs.listTabs().map(({ title }) => title)
/**
 * Reads only the first child of an entry, its label, so that a shortcut beside it does not get
 * into the text.
 */
const disabledItems = () =>
  [...document.querySelectorAll('[role=menuitem][data-disabled] > :first-child')].map((label) => label.textContent)

/**
 * Opens the tabs one after the other, so they stand in the order of the names and the last one is
 * active. Sessions are numbered in the same order, from s1.
 */
async function openTabs(...names: string[]) {
  const workspace = await openWorkspace()
  for (const title of names) await workspace.open({ ...QUICK, title })
  return workspace
}

/** Its panes wait to be connected, so that the test does not create sixteen terminals. */
function openFullTab(): void {
  // Sixteen panes fill a tab to the limit: merging even one more pane into it fails.
  const tabId = tabOps.openWorkspace(Array.from({ length: 16 }, () => QUICK))
  for (const { paneId } of tabOps.terminalPanesOf(tabId)) setPendingConnect(paneId, true)
}

// The numbers are fractions of the target's width; below 0.25 is before, above 0.75 is after.
// Without "a" the list is b, c, so 0.9 on "c" gives index 1 + 1 and puts "a" last, while 0.1 on
// "b" gives index 0, where "a" already was.
test.each([
  ['its right quarter', 'c', 0.9, ['b', 'c', 'a']],
  ['its left quarter', 'c', 0.1, ['b', 'a', 'c']],
  ['the left quarter of its neighbour', 'b', 0.1, ['a', 'b', 'c']],
  ['its middle', 'c', 0.5, ['b', 'c +1']],
])('dropping a tab on %s of another reorders or merges them', async (_, target, across, expected) => {
  const { main } = await openTabs('a', 'b', 'c')
  const x = tab(target).element().clientWidth * across
  await userEvent.dragAndDrop(tab('a'), tab(target), { targetPosition: { x, y: 15 } })
  // Merging moves the panes with their sessions, so nothing may be closed in any of the cases.
  expect([titles(), main.asked('session.close')]).toEqual([expected, []])
})

test('dragging a pane onto a tab adds it there, and dragging it onto the empty bar makes a new tab', async () => {
  await openTabs('a', 'b')
  // The locator searches anew at each use, so it also finds the header after the pane has moved.
  // The region is matched by its beginning because its name gains a position, as in "b, right
  // pane", once the tab is split.
  const header = page.getByRole('region', { name: /^b/ }).getByText('b', { exact: true })
  await userEvent.dragAndDrop(header, tab('a'))
  expect(titles()).toEqual(['a +1'])
  await userEvent.dragAndDrop(header, page.getByRole('button', { name: 'New tab' }))
  expect(titles()).toEqual(['a', 'b'])
})

test('only hidden tabs have a soft edge', async () => {
  await openTabs('a')
  const strip = page.getByRole('tablist').element()
  const edges = () => ['data-more-before', 'data-more-after'].filter((name) => strip.hasAttribute(name))
  // Twenty more tabs overflow the strip. They wait to be connected, so no terminal is created for
  // them.
  for (let count = 0; count < 20; count++) {
    const tabId = tabOps.openWorkspace([QUICK])
    for (const { paneId } of tabOps.terminalPanesOf(tabId)) setPendingConnect(paneId, true)
  }
  // The newest tab is in view at the end, so tabs are hidden only before it.
  await expect.poll(edges).toEqual(['data-more-before'])
  // Moving back a little hides something on both sides.
  strip.scrollLeft -= 50
  await expect.poll(edges).toEqual(['data-more-before', 'data-more-after'])
  // slice copies the list before the first tab is closed, so closing does not disturb the loop.
  for (const { id } of tabs.listTabs().slice(1)) tabs.closeTab(id)
  await expect.poll(edges).toEqual([])
})

test('whoever has renamed a tab without a terminal is back where they were', async () => {
  await openTabs('a')
  tabs.openSftp()
  await expect.element(tab('SFTP')).toBeVisible()
  // There is no terminal to give the focus to, so it has to return to the tab itself.
  tab('SFTP').element().focus()
  await userEvent.keyboard('{F2}{Escape}')
  await expect.element(tab('SFTP')).toHaveFocus()
})

test('a merge beyond the pane limit shows an error and keeps tabs and selection', async () => {
  await openTabs('a')
  openFullTab()
  // The first Control click starts from the active tab, here the full one, and adds "a". That
  // makes two selected tabs with seventeen panes.
  await tab('a').click({ modifiers: ['Control'] })
  const group = page.getByRole('button', { name: 'Group 2 tabs into workspace' })
  await group.click()
  await expect.element(page.getByText('Pane limit reached').first()).toBeVisible()
  // The button is there only while tabs are selected. The selection is cleared after a successful
  // merge, and the error skips that step.
  await expect.element(group).toBeVisible()
  expect(titles()).toHaveLength(2)
})

test('selected tabs are grouped in display order, without those that were closed since', async () => {
  await openTabs('a', 'b', 'c', 'd', 'e')
  // "e" is active, so this selects all five. The next click takes "c" out again, and the middle
  // click closes "d", which leaves a, b and e.
  await tab('a').click({ modifiers: ['Shift'] })
  await tab('c').click({ modifiers: ['Control'] })
  await tab('d').click({ button: 'middle' })
  await page.getByRole('button', { name: 'Group 3 tabs into workspace' }).click()
  // The others are merged into "a", the first selected tab, and "c" stays on its own.
  expect(tabOps.allTerminalPanes().map(({ title }) => title)).toEqual(['a', 'b', 'e', 'c'])
  expect(titles()).toEqual(['a +2', 'c'])
})

test('a tab is renamed in place; those keys reach neither the shell nor shortcuts, and the next one does', async () => {
  const { main } = await openTabs('a')
  // Control+Shift+W would close the pane if it reached the shortcuts. The 1 after Enter has to
  // reach the shell, which shows that the focus is back in the terminal.
  await userEvent.keyboard('{F2}build{Control>}{Shift>}W{/Shift}{/Control}{Enter}1')
  expect(titles()).toEqual(['build'])
  await tab('build').dblClick()
  // On Linux this pastes the selected text.
  await page.getByLabelText('Tab name').click({ button: 'middle' })
  // Escape drops the typed name, and the 2 checks the focus again.
  await userEvent.keyboard('lost{Escape}2')
  expect(titles()).toEqual(['build'])

  await tab('build').click({ button: 'right' })
  await item('Rename').click()
  // A blank name removes the given one, so the tab shows its own title "a" again.
  await page.getByLabelText('Tab name').fill('  ')
  await userEvent.keyboard('{Enter}3')
  // Just the three digits were sent, so nothing typed or pasted into the name field leaked to the
  // shell.
  expect([titles(), main.sent('session.write').map(({ data }) => data)]).toEqual([['a'], ['1', '2', '3']])
})

test('a double click renames the tab of its first click, whatever lies below the pointer by the second', async () => {
  await openTabs('a', 'b')
  // The detail of a click is its count within a series, by which the tab bar tells a second click
  // from a first. Dispatching the events by hand allows the second one to hit another element.
  const click = (element: Element, detail: number, type = 'click') =>
    element.dispatchEvent(new MouseEvent(type, { bubbles: true, detail }))
  click(tab('a').element(), 1)
  // Waits until the first click has taken effect before the second one follows.
  await expect.element(page.getByRole('textbox', { name: 'Terminal input' })).toHaveFocus()
  const close = page.getByTitle('Close b').element()
  // Left alone, this click would close "b". It is stopped because it lies outside the tab of the
  // first click, and the double click is sent to "a" instead.
  click(close, 2)
  click(close, 2, 'dblclick')
  await expect.element(page.getByLabelText('Tab name')).toHaveValue('a')
  expect(titles()).toEqual(['a', 'b'])
})

test('the tabs stay where they are when another one is shown, even if there is little room', async () => {
  await openTabs('short', ...Array.from({ length: 12 }, (_, index) => `a host with a long name ${index}`))
  // Rounded, so that fractions of a pixel do not count as movement.
  const lefts = () =>
    page
      .getByRole('tab')
      .elements()
      .map((each) => Math.round(each.getBoundingClientRect().left))
  // The pointer has to be there before the positions are read, because the widths are held only
  // while it is over the tabs.
  await tab('a host with a long name 0').hover()
  const before = lefts()
  await tab('a host with a long name 0').click()
  expect(lefts()).toEqual(before)
})

test('the pointer over a tab does not cut off its name, and no width stays after the tab below it has closed', async () => {
  await openTabs('database-01', 'web-01')
  // This style object is live, so it shows later changes to the inline width.
  const { style } = tab('database-01').element() as HTMLElement
  const width = () => tab('database-01').element().getBoundingClientRect().width
  const before = width()
  await tab('web-01').hover()
  // An inline width proves that the widths are being held; the next line shows that holding them
  // changed nothing.
  expect(style.width).not.toBe('')
  expect(width()).toBe(before)
  await tab('database-01').click()
  const name = page.getByText('database-01', { exact: true }).first().element()
  // Text that is cut off would have a scrollWidth greater than its clientWidth.
  expect(name.scrollWidth).toBe(name.clientWidth)
  await tab('web-01').click()
  // Closes the tab right below the pointer, the case in which React reports no leaving.
  await userEvent.keyboard('{Control>}{Shift>}W{/Shift}{/Control}')
  await expect.poll(() => page.getByRole('tab').elements()).toHaveLength(1)
  // Moves the pointer off the tab list, which has to release the width of the remaining tab.
  await page.getByRole('button', { name: 'Close pane' }).hover()
  await expect.poll(() => style.width).toBe('')
})

test('the open tab menu follows its session, includes the entries of features, and restores the focus', async () => {
  const { main } = await openTabs('a')
  // Stands for a feature that adds its own entry, with the title of the session in the label.
  const entriesFor = ({ title }: { title: string }) => [{ id: 'x', label: `Record ${title}`, onSelect() {} }]
  forThisTest(registerSessionMenuEntries({ order: 1, menus: ['tab'], entriesFor }))
  await userEvent.keyboard('{Control>}{Shift>}M{/Shift}{/Control}')
  await expect.element(item('Record a')).toBeVisible()
  // While the session is connected there is nothing to reconnect, and a single pane has no others
  // to broadcast to.
  expect(disabledItems().slice(0, 2)).toEqual(['Reconnect', 'Broadcast input to all panes'])
  // The menu stays open meanwhile, so its entries have to change in place.
  main.emit('session.state', { sessionId: 's1', state: 'closed' })
  await expect.poll(() => disabledItems()[0]).toBe('Disconnect')
  main.emit('session.state', { sessionId: 's1', state: 'ready' })
  await userEvent.keyboard('{Escape}')
  await expect.element(page.getByRole('textbox', { name: 'Terminal input' })).toHaveFocus()
})

test('panes and tabs are arranged without a mouse, and the keyboard returns to the terminal', async () => {
  const { open } = await openTabs('a', 'b')
  await open({ ...QUICK, title: 'c' }, 'right')
  // Opens the tab menu by its shortcut and walks down the given path: ArrowRight opens a submenu,
  // Enter chooses the last entry. The names in a path must differ, since the last one is
  // recognised by its text.
  const choose = async (...names: string[]) => {
    await userEvent.keyboard('{Control>}{Shift>}M{/Shift}{/Control}')
    for (const name of names) {
      // A submenu needs a moment to appear, and an entry can take the focus only once it is there.
      await expect.element(item(name)).toBeVisible()
      item(name).element().focus()
      await userEvent.keyboard(name === names.at(-1) ? '{Enter}' : '{ArrowRight}')
    }
  }
  const pane = (name: string) => page.getByRole('region', { name }).element().getBoundingClientRect()
  const before = pane('c, right pane').width
  await choose('Arrange panes', 'Change the width (arrow keys)')
  await expect.element(page.getByRole('separator', { name: 'Change the width (arrow keys)' })).toHaveFocus()
  // Moving the separator to the left widens the right pane. A tenth more is asked for, so that a
  // rounding difference cannot pass.
  await userEvent.keyboard('{ArrowLeft}{ArrowLeft}')
  await expect.poll(() => pane('c, right pane').width).toBeGreaterThan(before * 1.1)
  await userEvent.keyboard('{Escape}')
  // Two terminals are on screen, and the right pane "c" comes last.
  await expect.element(page.getByRole('textbox', { name: 'Terminal input' }).last()).toHaveFocus()

  await choose('Arrange panes', 'Swap with b, left pane')
  // The names of the panes contain their side, so these regions exist only after the swap.
  await expect.poll(() => pane('c, left pane').left).toBeLessThan(pane('b, right pane').left)
  // The active tab brings both its panes, b and c, hence "a +2".
  await choose('Join with tab', 'a')
  await expect.poll(titles).toEqual(['a +2'])

  page.getByRole('button', { name: 'Session menu for c' }).element().focus()
  await userEvent.keyboard('{Enter}')
  await expect.element(item('Snippets')).toBeVisible()
  item('Snippets').element().focus()
  await userEvent.keyboard('{Enter}')
  await expect.element(page.getByRole('searchbox', { name: 'Search snippets' })).toHaveFocus()
})

test('the keyboard leaves a terminal for its header, and a menu that is dismissed returns to where it was opened', async () => {
  await openTabs('a')
  await userEvent.keyboard('{Control>}{Shift>}M{/Shift}{/Control}')
  await expect.element(item('Leave the terminal')).toBeVisible()
  item('Leave the terminal').element().focus()
  await userEvent.keyboard('{Enter}')
  await expect.element(page.getByRole('button', { name: 'Split right' })).toHaveFocus()
  // Each row has the element to start from, the key that opens its menu, and an entry by which the
  // open menu is recognised.
  const places = [
    [page.getByRole('button', { name: 'Session menu for a' }), '{Enter}', 'Disconnect'],
    [tab('a'), '{Shift>}{F10}{/Shift}', 'Rename'],
  ] as const
  for (const [place, key, entry] of places) {
    place.element().focus()
    await userEvent.keyboard(key)
    await expect.element(item(entry)).toBeVisible()
    await userEvent.keyboard('{Escape}')
    await expect.element(place).toHaveFocus()
  }
  // Escape on the header, with no menu open, leads back into the terminal.
  places[0][0].element().focus()
  await userEvent.keyboard('{Escape}')
  await expect.element(page.getByRole('textbox', { name: 'Terminal input' })).toHaveFocus()
})

test('closing the other tabs asks once about all of them; disconnecting asks and keeps the pane', async () => {
  const { main } = await openTabs('a', 'b', 'c')
  await tab('c').click({ button: 'right' })
  await item('Close other tabs').click()
  await expect.poll(titles).toEqual(['c'])

  await page.getByRole('button', { name: 'Session menu for c' }).click()
  await item('Disconnect').click()
  // Two sessions closed with the other tabs and the third through Disconnect.
  await expect.poll(() => main.asked('session.close')).toHaveLength(3)
  // One question covers s1 and s2 together, and a second one is for s3. The title "c" is still
  // there because disconnecting leaves the pane open.
  expect([titles(), main.asked('window.mayClose')]).toEqual([
    ['c'],
    [
      { sessionIds: ['s1', 's2'], sftpIds: [] },
      { sessionIds: ['s3'], sftpIds: [] },
    ],
  ])
})

test('in a narrow window the tools move into the menu, and sixteen panes keep their names and close buttons', async () => {
  await openTabs('a long title', 'another long one')
  await page.viewport(900, 600)
  openFullTab()
  await expect.element(page.getByRole('toolbar')).not.toBeInTheDocument()
  // All panes have the same host, so their names share this beginning.
  for (const pane of page.getByRole('region', { name: /^ada@web/ }).all()) {
    const { right } = pane.element().getBoundingClientRect()
    // A header that is too wide would push its close button past the right edge of the pane.
    expect(
      pane.getByRole('button', { name: 'Close pane' }).element().getBoundingClientRect().right,
    ).toBeLessThanOrEqual(right)
    expect(pane.getByTitle('ada@web', { exact: true }).element().clientWidth).toBeGreaterThan(40)
  }
  // The label is followed by a shortcut, so just its beginning is matched. The folded tools are
  // checkbox entries because they show whether they are on.
  await page.getByRole('button', { name: /^Tab menu/ }).click()
  await page.getByRole('menuitemcheckbox', { name: /^Side panel/ }).click()
  await expect.element(page.getByRole('complementary', { name: 'Terminal side panel' })).toBeVisible()
})

test('axe finds no serious problem in a coloured, broadcasting workspace with its side panel', async () => {
  const { open } = await openTabs('a', 'b')
  await open(QUICK, 'right')
  tabs.setTabColor(tabs.activeTabId()!, 'red')
  // Control is held for both shortcuts: with Alt+B broadcasting starts, with Shift+T the themes
  // open in the side panel.
  await userEvent.keyboard('{Control>}{Alt>}b{/Alt}{Shift>}T{/Shift}{/Control}')
  await expect.element(page.getByText('Theme for this session: ada@web, right pane')).toBeVisible()
  // The colours in a theme's sample belong to the theme.
  expect((await seriousFindings()).filter((finding) => !finding.includes('style="color'))).toEqual([])
})
