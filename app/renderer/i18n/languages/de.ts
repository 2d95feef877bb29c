import type { TextTree } from '#core-model/i18n/text-tree'

// All but the texts of the first frame, in one piece: a request for each file would hold up the screens.
export default import.meta.glob<TextTree>(
  ['../de/*.json', '../../../../packages/core-model/i18n/de/*.json', '!../de/{menu,common}.json'],
  { eager: true, import: 'default' },
)
