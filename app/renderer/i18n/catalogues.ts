import { connectTextBundle } from '#core-model/connect/connect-text'
import { macroTextBundle } from '#core-model/snippets/macro-text'
import { notifyTextBundle } from '#core-model/notifications/notify-text'
import { addCatalogues, addTranslations, i18n } from './i18n.ts'

// menu.json is used by the main process only.
addCatalogues(
  import.meta.glob(['./en/*.json', '!./en/common.json', '!./en/menu.json'], { eager: true, import: 'default' }),
)
addTranslations({
  de: async () => (await import('./languages/de.ts')).default,
  es: async () => (await import('./languages/es.ts')).default,
  fr: async () => (await import('./languages/fr.ts')).default,
  ja: async () => (await import('./languages/ja.ts')).default,
  'pt-BR': async () => (await import('./languages/pt-BR.ts')).default,
})

// Field help has no English catalogue: every lookup passes its English text as the default.
const shared = { connect: connectTextBundle(), notify: notifyTextBundle(), macro: macroTextBundle(), fieldHelp: {} }
for (const [namespace, texts] of Object.entries(shared)) i18n.addResourceBundle('en', namespace, texts)
