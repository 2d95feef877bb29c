import type { TextTree } from '#core-model/i18n/text-tree'

// The window asks for a language as a whole: a request for each of its files would hold up the first frame.
export default import.meta.glob<TextTree>(
  ['../fr/*.json', '../../../../packages/core-model/i18n/fr/*.json', '!../fr/{menu,common}.json'],
  { eager: true, import: 'default' },
)
