/*
 * Checks what a right click leads to by calling the real handler with a fake page and a fixed
 * clock. Each test goes through one helper, which returns the menu that was shown and a list of
 * what was done, so an undefined menu means that none was opened.
 */
import { expect, test } from 'vitest'
import type { MenuEntry } from '../../desktop/desktop-shell.ts'
import { type ContextMenuDeps, handleContextMenu } from './terminal-menu.ts'

const NOW = 5000
const entries = (...ids: string[]) => ids.map((id) => (id === '-' ? { type: 'separator' } : { id, label: id }))
/**
 * Has separators at both ends and around a group that can vanish, and an AI entry, ai.other, that
 * no state allows.
 */
const ITEMS = entries('-', 'copy', 'paste', '-', 'ai.write', 'ai.ask', 'ai.setup', 'ai.other', '-', 'find', '-')

/**
 * Edit commands, pane ids and entry ids all land in done, in the order of the calls.
 */
async function rightClick(mark: object, deps: Partial<ContextMenuDeps> = {}) {
  const done: string[] = []
  let menu: MenuEntry[] | undefined
  await handleContextMenu(
    {
      run: async () => JSON.stringify({ paneId: 'pane', at: NOW, items: ITEMS, ...mark }),
      edit: (command) => done.push(command),
      popupMenu: (shown) => void (menu = shown),
    },
    { run: (...picked) => done.push(...picked), rightClick: () => 'menu', ai: () => 'off', now: () => NOW, ...deps },
  )
  return { menu, done }
}

test.each([
  ['off', 'copy paste - find'],
  ['needs-setup', 'copy paste - ai.setup - find'],
  ['ready', 'copy paste - ai.write ai.ask - find'],
] as const)('with AI %s the menu is: %s', async (state, labels) => {
  // An age of exactly 1000 ms is still accepted; the next test shows that 1001 ms is not.
  const { menu } = await rightClick({ at: NOW - 1000 }, { ai: () => state })
  expect(menu?.map(({ label }) => label ?? '-').join(' ')).toBe(labels)
})

test.each([
  ['too old', { at: NOW - 1001 }],
  ['from the future', { at: NOW + 1 }],
  ['of too many entries', { items: entries(...Array<string>(41).fill('copy')) }],
  ['too long', { padding: 'x'.repeat(16_384) }],
])('a mark that is %s opens no menu', async (_, mark) => {
  expect(await rightClick(mark)).toEqual({ menu: undefined, done: [] })
})

test('an entry shows the keys that its page names', async () => {
  const items = [{ id: 'paste', label: 'paste', keys: 'Ctrl+Shift+V' }, ...entries('log')]
  const { menu } = await rightClick({ items })
  expect(menu!.map(({ accelerator }) => accelerator)).toEqual(['Ctrl+Shift+V', undefined])
})

test('a chosen entry is sent to the pane; the system does the pasting', async () => {
  const { menu, done } = await rightClick({})
  // With AI off the first two entries are copy and paste. Paste has a role and no click, so only
  // copy reaches done.
  for (const entry of menu!.slice(0, 2)) entry.click?.()
  expect([done, menu![1]!.role]).toEqual([['pane', 'copy'], 'paste'])
  expect(await rightClick({}, { rightClick: () => 'paste' })).toEqual({ menu: undefined, done: ['paste'] })
  const wanted = await rightClick({ isMenuWanted: true }, { rightClick: () => 'paste' })
  expect([wanted.menu?.length, wanted.done]).toEqual([menu!.length, []])
})
