import { connectTextBundle } from '#core-model/connect/connect-text'
import { macroTextBundle } from '#core-model/snippets/macro-text'
import { notifyTextBundle } from '#core-model/notifications/notify-text'
import type { TextTree } from '#core-model/i18n/text-tree'
import { addCatalogues, addTranslations, i18n } from './i18n.ts'

// menu.json is the main process's.
addCatalogues(
  import.meta.glob(['./en/*.json', '!./en/common.json', '!./en/menu.json'], { eager: true, import: 'default' }),
)
addTranslations(
  import.meta.glob<TextTree>(
    ['./*/*.json', '../../../packages/core-model/i18n/*/*.json', '!./en/*', '!./*/menu.json'],
    { import: 'default' },
  ),
)

// Field help has no English catalogue: every lookup brings its English text along.
const shared = { connect: connectTextBundle(), notify: notifyTextBundle(), macro: macroTextBundle(), fieldHelp: {} }
for (const [namespace, texts] of Object.entries(shared)) i18n.addResourceBundle('en', namespace, texts)
