import { expect, test } from 'vitest'
import { MenuNode } from '#contract/ipc/views/menu'
import { ACTION_IDS, DEFAULT_SHORTCUTS } from '#core-model/settings/shortcuts'
import { MainLanguage } from '../i18n/language.ts'
import { findMenuLeaf, menuLeaves, menuModel } from './model.ts'

const modelOf = (platform: keyof typeof DEFAULT_SHORTCUTS, tr = new MainLanguage(() => []).menu()) =>
  menuModel({ platform, shortcuts: DEFAULT_SHORTCUTS[platform], devTools: false, tr })

test.each([
  ['darwin', 'Velmarch', 'Quit Velmarch', 'CmdOrCtrl+Q'],
  ['win32', 'File', 'Exit', 'Alt+F4'],
  ['linux', 'File', 'Quit Velmarch', 'CmdOrCtrl+Q'],
] as const)(
  'on %s every action stands once, and the menu "%s" ends with "%s"',
  (platform, first, label, accelerator) => {
    const model = MenuNode.array().parse(modelOf(platform))
    const actions = menuLeaves(model).filter(({ kind }) => kind === 'action')
    expect(actions.map(({ id }) => id).toSorted()).toEqual(ACTION_IDS.toSorted())
    expect(model[0]).toMatchObject({ label: first })
    expect(menuLeaves(model.slice(0, 1)).at(-1)).toMatchObject({ label, accelerator })
    expect(findMenuLeaf(model, 'role:toggleDevTools')).toBeUndefined()
  },
)

test('a change of language is told once, and what a catalogue lacks is English', () => {
  const language = new MainLanguage(() => ['zh-CN', 'de_AT'], { de: { menu: { action: { 'tab.new': 'Neuer Tab' } } } })
  const told: string[] = []
  language.onChange((next) => told.push(next))
  for (const choice of ['de', 'fr', 'fr', 'system'] as const) language.choose(choice)
  expect(told).toEqual(['fr', 'de'])
  const model = modelOf('linux', language.menu())
  expect(['tab.new', 'tab.close'].map((id) => findMenuLeaf(model, id)?.label)).toEqual(['Neuer Tab', 'Close Tab'])
})

test('a system that cannot tell its languages gets English, or the chosen one', () => {
  const language = new MainLanguage(() => {
    throw new Error('no locale')
  })
  expect(language.language).toBe('en')
  language.choose('de')
  expect(language.language).toBe('de')
})
