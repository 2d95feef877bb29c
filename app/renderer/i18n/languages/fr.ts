import type { TextTree } from '#core-model/i18n/text-tree'

// All texts except those of the first frame, in one chunk: a request for each file would delay the screens.
export default import.meta.glob<TextTree>(
  ['../fr/*.json', '../../../../packages/core-model/i18n/fr/*.json', '!../fr/{common,forms,hosts,menu}.json'],
  { eager: true, import: 'default' },
)
