/*
 * Tests how languages are loaded and switched, on the one shared `i18n` instance. Loaders
 * registered with `addTranslations` replace the real ones for their language and stay replaced for
 * later tests, so the order of the tests matters.
 */
import { useTranslation } from 'react-i18next'
import { afterEach, expect, test, vi } from 'vitest'
import { renderHook } from 'vitest-browser-react'
import type { TextTree } from '#core-model/i18n/text-tree'
import {
  addCatalogues,
  addTranslations,
  applyFrameLanguage,
  applyLanguageChoice,
  counted,
  i18n,
  savedChoice,
} from './i18n.ts'

const shown = () => [document.documentElement.lang, i18n.t('nav.hosts')]

// The choice is stored and the instance is shared, so a language would otherwise carry over into
// the next test.
afterEach(() => applyLanguageChoice('system'))

test('only the chosen language is loaded, before the switch, and the latest choice wins', async () => {
  // Keeps the German load open until French has been chosen and shown.
  const german = Promise.withResolvers<Record<string, TextTree>>()
  const loadSpanish = vi.fn(async () => ({}))
  addTranslations({
    de: () => german.promise,
    es: loadSpanish,
    fr: async () => ({ '../fr/common.json': { nav: { hosts: 'Hôtes' } } }),
  })
  await applyLanguageChoice('en')

  const slowChoice = applyLanguageChoice('de')
  // The switch waits for the texts, so the page is still English.
  expect(shown()).toEqual(['en', 'Hosts'])
  await applyLanguageChoice('fr')
  german.resolve({ '../de/common.json': { nav: { hosts: 'Rechner' } } })
  // The German load now finishes, finds a later choice and returns without switching.
  await slowChoice

  expect([...shown(), savedChoice()]).toEqual(['fr', 'Hôtes', 'fr'])
  expect(loadSpanish).not.toHaveBeenCalled()
})

test('if a catalogue cannot be loaded, its texts are shown in English', async () => {
  addTranslations({ ja: () => Promise.reject(new Error('gone')) })
  await applyLanguageChoice('ja')
  // The language still becomes Japanese; the missing text falls back to English.
  expect([document.documentElement.lang, i18n.t('lock:title')]).toEqual(['ja', 'Velmarch is locked'])
})

test('the first frame is in the chosen language, with the hosts in it', async () => {
  localStorage.setItem('velmarch.ui.language', 'fr')
  await applyFrameLanguage()
  expect(i18n.t('hosts:title')).toBe('Hôtes')
})

test('a text about a single thing names it, even in a language without a singular', async () => {
  // Japanese has only the plural form "other", so a count of 1 reaches "deleted_one" through the
  // context that `counted` adds.
  const toast = { deleted_one: '{{name}}を削除', deleted_other: '{{count}}件を削除' }
  addTranslations({ ja: async () => ({ '../ja/forwarding.json': { toast } }) })
  await applyLanguageChoice('ja')
  const text = (count: number) => i18n.t('forwarding:toast.deleted', { ...counted(count), name: 'web' })
  expect([1, 2].map(text)).toEqual(['webを削除', '2件を削除'])
})

test('a text that arrives after its screen was drawn is shown', async () => {
  const texts: TextTree = i18n.getResourceBundle('en', 'lock')
  i18n.removeResourceBundle('en', 'lock')
  const { result } = await renderHook(() => useTranslation('lock').t('title'))
  // A missing text shows as empty, not as its key.
  expect(result.current).toBe('')
  addCatalogues({ './en/lock.json': texts })
  // Polls because the added texts cause a new render later.
  await expect.poll(() => result.current).toBe('Velmarch is locked')
})
