import type { MouseEvent } from 'react'
import { useTranslation } from 'react-i18next'
import { PointerSwitch } from '../../kit/controls/Switch.tsx'
import { Badge } from '../../kit/display/Badge.tsx'
import { ErrorText } from '../../kit/display/ErrorText.tsx'
import { GlyphTile } from '../../kit/display/GlyphTile.tsx'
import { ForwardingIcon } from '../../kit/icons.tsx'
import type { MenuEntry } from '../../kit/layers/menu-entries.ts'
import { ListRow } from '../../kit/screens/ListRow.tsx'
import { type RuleActions, openUrl } from './actions.ts'
import { browserUrls, ruleMapping, ruleName, startsLine } from './present.ts'
import { type RuleRow, useRuleState } from './rows.ts'

export interface RuleItemProps {
  row: RuleRow
  /** The selected rows, if this is one of them. */
  selection: readonly RuleRow[] | undefined
  isCursor: boolean
  actions: RuleActions
  onClick: (event: MouseEvent) => void
  onContextMenu: () => void
}

export const rowDomId = (id: string): string => `rule-entry-${id}`

export function RuleItem({ row, selection, isCursor, actions, onClick, onContextMenu }: RuleItemProps) {
  const { t } = useTranslation(['forwarding', 'common'])
  const { rule, host, viewOnly } = row
  const { status, isRunning, dot, problem } = useRuleState(rule)
  const name = ruleName(t, rule)

  function menu(): MenuEntry[] {
    const rows = selection && selection.length > 1 ? selection : [row]
    const remove = { id: 'delete', danger: true, opensDialog: true, onSelect: () => actions.remove(rows) }
    if (rows.length > 1)
      return rows.some((each) => each.viewOnly)
        ? []
        : [{ ...remove, label: t('menu.deleteMany', { count: rows.length }) }]
    const links = browserUrls(rule, status).map((url) => ({
      id: url,
      label: t('menu.openIn', { url }),
      onSelect: () => openUrl(url),
    }))
    const edit = { id: 'edit', opensDialog: true, onSelect: () => actions.edit(rule) }
    if (viewOnly) return [...links, { ...edit, label: t('actions.view') }]
    return [
      ...links,
      { ...edit, label: t('actions.edit') },
      { id: 'duplicate', label: t('actions.duplicate'), onSelect: () => actions.duplicate(rule) },
      { ...remove, label: t('common:actions.delete') },
    ]
  }

  return (
    <ListRow
      title={name}
      badge={
        <>
          <Badge>{t(`kind.${rule.kind}`)}</Badge>
          {viewOnly && <Badge tone="neutral">{t('readOnly')}</Badge>}
        </>
      }
      subtitle={ruleMapping(t, rule, host?.label)}
      monoSubtitle
      meta={startsLine(t, rule, host?.label)}
      state={dot}
      leading={<GlyphTile glyph={<ForwardingIcon />} tone={isRunning ? 'primary' : 'neutral'} />}
      trailing={
        <PointerSwitch label={t('switchLabel', { name })} checked={isRunning} onToggle={() => actions.toggle(rule)} />
      }
      menu={menu()}
      menuLabel={t('actions.moreFor', { name })}
      selected={selection !== undefined}
      current={isCursor}
      rowProps={{
        id: rowDomId(rule.id),
        role: 'option',
        'aria-selected': selection !== undefined,
        onClick,
        onDoubleClick: () => actions.toggle(rule),
        onContextMenu,
      }}
    >
      {problem && (
        <ErrorText small className="-mt-1 pl-11">
          {problem}
        </ErrorText>
      )}
    </ListRow>
  )
}
