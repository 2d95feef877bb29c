import { useTranslation } from 'react-i18next'
import { Kbd } from '../../commands/Kbd.tsx'
import { shortcutPlatform } from '../../commands/shortcuts.ts'
import { Badge } from '../../kit/display/Badge.tsx'
import { GlyphTile } from '../../kit/display/GlyphTile.tsx'
import { VaultBadge } from '../../kit/display/VaultBadge.tsx'
import { SnippetsIcon } from '../../kit/icons.tsx'
import { ListRow } from '../../kit/screens/ListRow.tsx'
import type { RecordRowProps } from '../../kit/screens/RecordList.tsx'
import { useSettings } from '../../state/settings.ts'
import type { SnippetRow } from './rows.ts'

interface SnippetItemProps extends RecordRowProps {
  row: SnippetRow
}

export const renderSnippet = (row: SnippetRow, listed: RecordRowProps) => <SnippetItem {...listed} row={row} />

function SnippetItem({ row: { snippet, viewOnly }, ...listed }: SnippetItemProps) {
  const { t } = useTranslation('snippets')
  const { id, name, script } = snippet
  const shortcut = useSettings(({ settings }) => settings.snippetShortcuts[id])
  return (
    <ListRow
      {...listed}
      density="dense"
      leading={<GlyphTile glyph={<SnippetsIcon />} />}
      title={name}
      badge={
        <>
          {snippet.kind && <KindBadge snippet={snippet} />}
          <VaultBadge vaultId={snippet.vaultId} />
          {viewOnly && <Badge tone="neutral">{t('list.readOnly')}</Badge>}
        </>
      }
      subtitle={firstLine(script)}
      monoSubtitle
      trailing={shortcut && <Kbd accelerator={shortcut} platform={shortcutPlatform()} />}
      menuLabel={t('actions.moreFor', { name })}
    />
  )
}

/** For every kind except commands. */
export function KindBadge({ snippet: { kind } }: Pick<SnippetRow, 'snippet'>) {
  const { t } = useTranslation(['snippets', 'macro'])
  if (kind === 'note') return <Badge>{t('detail.note')}</Badge>
  return kind === 'macro' && <Badge>{t('macro:kind')}</Badge>
}

/** A script may be a single line of 64 KB, of which a row shows about a hundred characters. */
const firstLine = (script: string): string => /\S.*/.exec(script)?.[0].slice(0, 200) ?? ''
