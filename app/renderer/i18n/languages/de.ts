import type { TextTree } from '#core-model/i18n/text-tree'

// The window asks for a language as a whole: a request for each of its files would hold up the first frame.
export default import.meta.glob<TextTree>(
  ['../de/*.json', '../../../../packages/core-model/i18n/de/*.json', '!../de/{menu,common}.json'],
  { eager: true, import: 'default' },
)
