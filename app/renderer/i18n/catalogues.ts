import { connectTextBundle } from '#core-model/connect/connect-text'
import { ERROR_TEXT } from '#core-model/error-text'
import { macroTextBundle } from '#core-model/snippets/macro-text'
import { notifyTextBundle } from '#core-model/notifications/notify-text'
import { addCatalogues, i18n } from './i18n.ts'

// menu.json is used by the main process only.
addCatalogues(
  import.meta.glob(['./en/*.json', '!./en/{common,forms,hosts,menu}.json'], { eager: true, import: 'default' }),
)

// Field help has no English catalogue: every lookup passes its English text as the default.
const shared = {
  connect: connectTextBundle(),
  errors: { ...ERROR_TEXT },
  notify: notifyTextBundle(),
  macro: macroTextBundle(),
  fieldHelp: {},
}
for (const [namespace, texts] of Object.entries(shared)) i18n.addResourceBundle('en', namespace, texts)
