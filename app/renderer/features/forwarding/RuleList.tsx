/*
 * Shows the rules as a virtual listbox with keyboard control, and adds a bar when more than one is
 * selected. The rows, the selection and nav belong to the parent: clicks and keys go to nav, and a
 * change of its cursor makes an effect scroll to that row. The list is a single tab stop and names
 * the current row through aria-activedescendant.
 */
import { type ReactNode, type RefObject, useEffect, useEffectEvent, useRef } from 'react'
import { useTranslation } from 'react-i18next'
import { Button } from '../../kit/controls/Button.tsx'
import { useListScreenKeys } from '../../kit/screens/list-screen-keys.ts'
import type { useListNav } from '../../kit/screens/selection.ts'
import { SelectionBar } from '../../kit/screens/SelectionBar.tsx'
import { VirtualList, type VirtualListHandle } from '../../kit/screens/VirtualList.tsx'
import type { RuleActions } from './actions.ts'
import type { RuleRow } from './rows.ts'
import { RuleItem, rowDomId } from './RuleItem.tsx'

export interface RuleListProps {
  rows: readonly RuleRow[]
  selected: readonly RuleRow[]
  isLoading: boolean
  nav: ReturnType<typeof useListNav>
  actions: RuleActions
  search: RefObject<HTMLInputElement | null>
  /** Shown in place of the rows while there are none. */
  empty: ReactNode
  onShowDetail: () => void
  onEnterDetail: () => void
}

/**
 * The cursor and selection in nav are compared with this id, so nav must work with rule ids.
 */
const keyOf = ({ rule }: RuleRow) => rule.id

export function RuleList(props: RuleListProps) {
  const { rows, selected, isLoading, nav, actions, search, empty, onShowDetail, onEnterDetail } = props
  const { t } = useTranslation('forwarding')
  const list = useRef<VirtualListHandle>(null)
  // One view-only rule blocks the deletion of the whole selection: with two editable rules and one
  // view-only, both the button and the key do nothing to any of them.
  const canDelete = !selected.some(({ viewOnly }) => viewOnly)

  useListScreenKeys({
    nav,
    listAttr: 'rule-list',
    rowDomId,
    openDetail: onEnterDetail,
    deleteSelected: () => canDelete && actions.remove(selected),
    focusSearch: () => search.current?.select(),
    // The return value tells whether an editor was opened: true for exactly one selected rule,
    // false for none or several.
    editCurrent() {
      if (selected.length === 1) actions.edit(selected[0]!.rule)
      return selected.length === 1
    },
  })
  // An effect event sees the latest rows without making them a dependency of the effect. Filtering
  // or sorting therefore does not scroll the list; a move of the cursor does.
  const reveal = useEffectEvent((id: string) => list.current?.scrollToIndex(rows.findIndex((row) => keyOf(row) === id)))
  useEffect(() => {
    if (nav.cursor) reveal(nav.cursor)
  }, [nav.cursor])

  // A click clears the selection just when it lands on the list element itself, as in the space
  // around the rows. A click inside a row has another target and is left to the row.
  return (
    <>
      {selected.length > 1 && (
        <SelectionBar
          label={t('select.bar')}
          count={t('select.count', { count: selected.length })}
          clearLabel={t('select.clear')}
          onClear={nav.clear}
        >
          {canDelete && (
            <Button size="sm" variant="caution" onClick={() => actions.remove(selected)}>
              {t('select.delete')}
            </Button>
          )}
        </SelectionBar>
      )}
      <VirtualList
        ref={list}
        role="listbox"
        aria-label={t('list.label')}
        aria-multiselectable
        aria-activedescendant={nav.cursor ? rowDomId(nav.cursor) : undefined}
        data-rule-list
        tabIndex={0}
        className="px-4"
        inset={12}
        items={rows}
        estimateSize={82}
        getKey={keyOf}
        loading={isLoading}
        empty={empty}
        onClick={({ target, currentTarget }) => target === currentTarget && nav.clear()}
        renderItem={(row) => (
          <div className="py-1">
            <RuleItem
              row={row}
              selection={nav.isSelected(row.rule.id) ? selected : undefined}
              isCursor={nav.cursor === row.rule.id}
              actions={actions}
              onClick={({ shiftKey, ctrlKey, metaKey }) => {
                // Shift extends a range, and Ctrl or Meta toggles a single row. The click goes to
                // nav before the detail is asked for, so the request follows the change of
                // selection.
                nav.click(row.rule.id, { range: shiftKey, toggle: ctrlKey || metaKey })
                onShowDetail()
              }}
              onContextMenu={() => nav.rightClick(row.rule.id)}
            />
          </div>
        )}
      />
    </>
  )
}
