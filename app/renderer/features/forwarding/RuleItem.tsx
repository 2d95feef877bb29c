/*
 * Draws one forwarding rule as a list row with its mapping, live state and a switch. The fixed
 * parts come from the row and the live ones from useRuleState, while the remaining list props pass
 * through to ListRow, with the menu and the double click adapted here. The switch and a double
 * click both call onToggle.
 */
import { useTranslation } from 'react-i18next'
import { PointerSwitch } from '../../kit/controls/Switch.tsx'
import { Badge } from '../../kit/display/Badge.tsx'
import { ErrorText } from '../../kit/display/ErrorText.tsx'
import { GlyphTile } from '../../kit/display/GlyphTile.tsx'
import { ForwardingIcon } from '../../kit/icons.tsx'
import { ListRow } from '../../kit/screens/ListRow.tsx'
import type { RecordRowProps } from '../../kit/screens/RecordList.tsx'
import { openUrl } from './actions.ts'
import { browserUrls, ruleMapping, ruleName, startsLine } from './present.ts'
import { type RuleRow, useRuleState } from './rows.ts'

export interface RuleItemProps extends RecordRowProps {
  row: RuleRow
  /** Its menu then applies to the whole selection. */
  isOneOfSeveral: boolean
  onToggle: () => void
}

export function RuleItem({ row: { rule, host, viewOnly }, isOneOfSeveral, onToggle, ...listed }: RuleItemProps) {
  const { t } = useTranslation('forwarding')
  const { menu } = listed
  const { status, isRunning, dot, problem } = useRuleState(rule)
  const name = ruleName(t, rule)
  // The addresses depend on the live status, so these entries can come and go while the rule runs.
  const links = browserUrls(rule, status).map((url) => ({
    id: url,
    label: t('menu.openIn', { url }),
    onSelect: () => openUrl(url),
  }))
  // The links go before the entries of the menu, but are left out for a row in a larger selection,
  // because they concern this rule alone. The menu stays a function, so its entries are built when
  // it is called. The key gives each rule its own switch if a row is reused. The double click is
  // set after the spread and replaces one from the list.
  return (
    <ListRow
      {...listed}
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
        <PointerSwitch key={rule.id} label={t('switchLabel', { name })} checked={isRunning} onToggle={onToggle} />
      }
      menu={menu && !isOneOfSeveral ? () => [...links, ...menu()] : menu}
      menuLabel={t('actions.moreFor', { name })}
      rowProps={{ ...listed.rowProps, onDoubleClick: onToggle }}
    >
      {problem && (
        <ErrorText small className="-mt-1 pl-11">
          {problem}
        </ErrorText>
      )}
    </ListRow>
  )
}
