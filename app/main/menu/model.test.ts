/*
 * Checks on three platforms that the menu holds each action exactly once and that its first
 * submenu ends with the right way to quit, then that labels follow the chosen language. The
 * language tests hand MainLanguage their own system languages and their own loader, so they decide
 * when texts arrive or fail. The translator from menu() goes into menuModel, and findMenuLeaf
 * reads the labels back.
 */
import { expect, test } from 'vitest'
import { MenuNode } from '#contract/ipc/views/menu'
import type { Catalogue } from '#core-model/i18n/messages'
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
    // Parsing throws if the model does not fit the contract's schema.
    const model = MenuNode.array().parse(modelOf(platform))
    const actions = menuLeaves(model).filter(({ kind }) => kind === 'action')
    // Order does not matter here, but an action listed twice or left out makes the arrays differ.
    expect(actions.map(({ id }) => id).toSorted()).toEqual(ACTION_IDS.toSorted())
    expect(model[0]).toMatchObject({ label: first })
    expect(menuLeaves(model.slice(0, 1)).at(-1)).toMatchObject({ label, accelerator })
    expect(findMenuLeaf(model, 'role:toggleDevTools')).toBeUndefined()
  },
)

test('a change of language is sent after its texts are loaded, and missing texts are in English', async () => {
  // Held open so that German is still loading while French is chosen.
  const german = Promise.withResolvers<{ menu: Catalogue }>()
  const language = new MainLanguage(
    () => ['zh-CN', 'de_AT'],
    async (chosen) => (chosen === 'de' ? german.promise : {}),
  )
  const told: string[] = []
  language.onChange((next) => told.push(next))
  const start = language.settled()
  await language.choose('fr')
  await language.choose('fr')
  const system = language.choose('system')
  // The repeated choice of French is not told again, and German is not told while its texts are
  // pending.
  expect(told).toEqual(['fr'])
  german.resolve({ menu: { action: { 'tab.new': 'Neuer Tab' } } })
  await Promise.all([start, system])
  expect(told).toEqual(['fr', 'de'])
  const model = modelOf('linux', language.menu())
  expect(['tab.new', 'tab.close'].map((id) => findMenuLeaf(model, id)?.label)).toEqual(['Neuer Tab', 'Close Tab'])
})

test("if the system's languages or their texts are unavailable, English is used", async () => {
  const language = new MainLanguage(
    () => {
      throw new Error('no locale')
    },
    (chosen) => (chosen === 'en' ? Promise.resolve({}) : Promise.reject(new Error('gone'))),
  )
  await language.settled()
  expect(language.menu()('submenu.file')).toBe('File')
  await language.choose('ja')
  expect(language.menu()('submenu.file')).toBe('File')
})
