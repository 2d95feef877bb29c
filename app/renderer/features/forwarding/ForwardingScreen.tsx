import { useState } from 'react'
import { useTranslation } from 'react-i18next'
import { messageOf } from '#core-model/errors'
import { invoke } from '../../bridge.ts'
import { navigateTo } from '../../frame/navigation.ts'
import { Button } from '../../kit/controls/Button.tsx'
import { EmptyState } from '../../kit/display/EmptyState.tsx'
import { ForwardingIcon, PlusIcon } from '../../kit/icons.tsx'
import type { ActionEntry } from '../../kit/layers/menu-entries.ts'
import { toast } from '../../kit/layers/toast.ts'
import { useRecordList } from '../../kit/screens/record-list.ts'
import { EmptyDetail } from '../../kit/screens/EmptyDetail.tsx'
import { ListSearch } from '../../kit/screens/ListSearch.tsx'
import { RecordList } from '../../kit/screens/RecordList.tsx'
import { ScreenHeader } from '../../kit/screens/ScreenHeader.tsx'
import { useRuleSwitch } from './actions.ts'
import { ApprovalDialog } from './ApprovalDialog.tsx'
import { DeleteRulesDialog } from './DeleteRulesDialog.tsx'
import { ruleName } from './present.ts'
import { type Rule, type RuleRow, useRuleRows } from './rows.ts'
import { RuleDetail } from './RuleDetail.tsx'
import { RuleEditor } from './RuleEditor.tsx'
import { RuleItem } from './RuleItem.tsx'

export function ForwardingScreen() {
  const { t } = useTranslation(['forwarding', 'common'])
  const { rows, hosts, writableHosts, source } = useRuleRows()
  const { toggle, approval, approveAndStart, cancelApproval } = useRuleSwitch()
  const list = useRecordList(rows)
  const [editing, setEditing] = useState<Rule | 'new'>()
  const [deleting, setDeleting] = useState<readonly RuleRow[]>()
  const { single } = list
  const count = list.selected.length
  const hasHosts = writableHosts.length > 0

  async function duplicate({ id }: Rule): Promise<void> {
    try {
      const copy = await invoke('entities.duplicate', { id })
      list.reveal(copy.id)
      if (copy.type === 'port_forward_rule')
        toast({ variant: 'success', title: t('toast.duplicated', { name: ruleName(t, copy) }) })
    } catch (error) {
      toast({ variant: 'error', title: t('toast.duplicateFailed'), description: messageOf(error) })
    }
  }

  function actionsOf(row: RuleRow): ActionEntry[] {
    const open = { id: 'edit', opensDialog: true, onSelect: () => setEditing(row.rule) }
    if (row.viewOnly) return [{ ...open, label: t('actions.view') }]
    return [
      { ...open, label: t('actions.edit') },
      { id: 'duplicate', label: t('actions.duplicate'), onSelect: () => void duplicate(row.rule) },
      {
        id: 'delete',
        label: t('common:actions.delete'),
        danger: true,
        opensDialog: true,
        onSelect: () => setDeleting([row]),
      },
    ]
  }

  const newRule = (
    <Button variant="primary" disabled={!hasHosts} onClick={() => setEditing('new')}>
      <PlusIcon />
      {t('actions.newRule')}
    </Button>
  )
  const toHosts = (
    <Button variant="primary" onClick={() => navigateTo('hosts')}>
      {t('empty.toHosts')}
    </Button>
  )
  const hasTools = !list.isEmpty || source.isPending

  return (
    <div className="flex size-full flex-col">
      <ScreenHeader
        title={t('title')}
        subtitle={t('intro')}
        actions={hasTools && newRule}
        toolbar={hasTools && <ListSearch list={list} label={t('search.label')} placeholder={t('search.placeholder')} />}
      />
      <RecordList
        list={list}
        name="rule"
        label={t('list.label')}
        source={source}
        rowHeight={76}
        renderRow={(row, listed) => (
          <RuleItem
            {...listed}
            row={row}
            isOneOfSeveral={count > 1 && list.nav.isSelected(row.id)}
            onToggle={() => toggle(row.rule)}
          />
        )}
        menuOf={actionsOf}
        canDelete={({ viewOnly }) => !viewOnly}
        onDelete={setDeleting}
        onEdit={() => {
          setEditing(single?.rule)
          return single !== undefined
        }}
        selectionTexts={{
          bar: t('select.bar'),
          count: t('select.count', { count }),
          clear: t('select.clear'),
          delete: t('select.delete'),
          menuDelete: t('menu.deleteMany', { count }),
        }}
        empty={
          <EmptyState
            icon={<ForwardingIcon />}
            title={t('empty.title')}
            description={t(hasHosts ? 'empty.description' : 'empty.noHosts')}
            action={hasHosts ? newRule : toHosts}
          />
        }
        noResults={{
          title: t('search.noResultsTitle'),
          description: t('search.noResultsDescription'),
          clear: t('search.clear'),
        }}
        detail={(row, onBack) => (
          <RuleDetail row={row} actions={actionsOf(row)} onToggle={() => toggle(row.rule)} onBack={onBack} />
        )}
        placeholder={
          <EmptyDetail
            label={t('detail.placeholderTitle')}
            title={count > 1 ? t('detail.multi', { count }) : t('detail.placeholderTitle')}
            description={t(count > 1 ? 'detail.multiHint' : 'detail.placeholder')}
          />
        }
      />
      {editing && (
        <RuleEditor
          rule={editing === 'new' ? undefined : editing}
          hosts={editing === 'new' ? writableHosts : hosts}
          onClose={() => setEditing(undefined)}
          onSaved={(ruleId) => {
            setEditing(undefined)
            list.reveal(ruleId)
          }}
        />
      )}
      {deleting && (
        <DeleteRulesDialog
          rows={deleting}
          onCancel={() => setDeleting(undefined)}
          onDeleted={() => {
            setDeleting(undefined)
            list.deselect()
          }}
        />
      )}
      {approval && <ApprovalDialog approval={approval} onConfirm={approveAndStart} onCancel={cancelApproval} />}
    </div>
  )
}
