import { useMemo, useRef, useState } from 'react'
import { useTranslation } from 'react-i18next'
import { messageOf } from '#core-model/errors'
import { invoke } from '../../bridge.ts'
import { navigateTo } from '../../frame/navigation.ts'
import { Button } from '../../kit/controls/Button.tsx'
import { SearchField } from '../../kit/controls/SearchField.tsx'
import { EmptyState } from '../../kit/display/EmptyState.tsx'
import { LoadFailure } from '../../kit/display/LoadFailure.tsx'
import { ForwardingIcon, PlusIcon } from '../../kit/icons.tsx'
import { toast } from '../../kit/layers/toast.ts'
import { MasterDetail } from '../../kit/screens/MasterDetail.tsx'
import { ScreenHeader } from '../../kit/screens/ScreenHeader.tsx'
import { useListNav } from '../../kit/screens/selection.ts'
import { type RuleActions, refreshRules, useRuleSwitch } from './actions.ts'
import { ApprovalDialog } from './ApprovalDialog.tsx'
import { DeleteRulesDialog } from './DeleteRulesDialog.tsx'
import { ruleName } from './present.ts'
import { type Rule, type RuleRow, searchRules, useRuleRows } from './rows.ts'
import { RuleDetail } from './RuleDetail.tsx'
import { RuleEditor } from './RuleEditor.tsx'
import { RuleList } from './RuleList.tsx'

export function ForwardingScreen() {
  const { t } = useTranslation('forwarding')
  const { rows, hosts, writableHosts, error, retry } = useRuleRows()
  const { toggle, approval, approveAndStart, cancelApproval } = useRuleSwitch()
  const search = useRef<HTMLInputElement>(null)
  const detail = useRef<HTMLElement>(null)
  const [query, setQuery] = useState('')
  const [isDetailOpen, setDetailOpen] = useState(false)
  const [editing, setEditing] = useState<Rule | 'new'>()
  const [deleting, setDeleting] = useState<readonly RuleRow[]>()

  const shown = useMemo(() => searchRules(rows ?? [], query), [rows, query])
  const nav = useListNav(useMemo(() => shown.map(({ rule }) => rule.id), [shown]))
  const selected = shown.filter(({ rule }) => nav.isSelected(rule.id))
  const only = selected.length === 1 ? selected[0] : undefined
  const hasNoRules = rows?.length === 0

  function select(ruleId: string): void {
    void refreshRules()
    nav.select(ruleId)
  }

  const duplicate = ({ id }: Rule) =>
    void invoke('entities.duplicate', { id }).then(
      (copy) => {
        select(copy.id)
        if (copy.type === 'port_forward_rule')
          toast({ variant: 'success', title: t('toast.duplicated', { name: ruleName(t, copy) }) })
      },
      (failure: unknown) =>
        toast({ variant: 'error', title: t('toast.duplicateFailed'), description: messageOf(failure) }),
    )
  const actions: RuleActions = { toggle, duplicate, edit: setEditing, remove: setDeleting }

  const newRule = (
    <Button variant="primary" disabled={writableHosts.length === 0} onClick={() => setEditing('new')}>
      <PlusIcon />
      {t('actions.newRule')}
    </Button>
  )

  function emptyState() {
    if (error && !rows) return <LoadFailure error={error} onRetry={retry} />
    if (!hasNoRules) {
      const clear = <Button onClick={() => setQuery('')}>{t('search.clear')}</Button>
      return (
        <EmptyState title={t('search.noResultsTitle')} description={t('search.noResultsDescription')} action={clear} />
      )
    }
    const toHosts = (
      <Button variant="primary" onClick={() => navigateTo('hosts')}>
        {t('empty.toHosts')}
      </Button>
    )
    return (
      <EmptyState
        icon={<ForwardingIcon />}
        title={t('empty.title')}
        description={t(writableHosts.length > 0 ? 'empty.description' : 'empty.noHosts')}
        action={writableHosts.length > 0 ? newRule : toHosts}
      />
    )
  }

  const list = (
    <>
      <ScreenHeader
        title={t('title')}
        subtitle={t('intro')}
        actions={!hasNoRules && newRule}
        toolbar={
          !hasNoRules && (
            <SearchField
              ref={search}
              aria-label={t('search.label')}
              placeholder={t('search.placeholder')}
              className="w-72"
              value={query}
              onChange={setQuery}
            />
          )
        }
      />
      <RuleList
        rows={shown}
        selected={selected}
        isLoading={!rows && !error}
        nav={nav}
        actions={actions}
        search={search}
        empty={emptyState()}
        onShowDetail={() => setDetailOpen(true)}
        onEnterDetail={() => {
          setDetailOpen(true)
          requestAnimationFrame(() => detail.current?.focus())
        }}
      />
    </>
  )

  return (
    <>
      <MasterDetail
        list={list}
        detail={
          only ? (
            <RuleDetail
              key={only.rule.id}
              row={only}
              actions={actions}
              frameRef={detail}
              onBack={() => setDetailOpen(false)}
            />
          ) : (
            <Placeholder count={selected.length} />
          )
        }
        showingDetail={isDetailOpen && only !== undefined}
        empty={hasNoRules}
      />
      {editing && (
        <RuleEditor
          // The newest record, so that a save keeps what has changed elsewhere.
          rule={editing === 'new' ? undefined : (rows?.find(({ rule }) => rule.id === editing.id)?.rule ?? editing)}
          hosts={editing === 'new' ? writableHosts : hosts}
          onClose={() => setEditing(undefined)}
          onSaved={(ruleId) => {
            setEditing(undefined)
            select(ruleId)
            setDetailOpen(true)
          }}
        />
      )}
      {deleting && (
        <DeleteRulesDialog
          rows={deleting}
          onCancel={() => setDeleting(undefined)}
          onDeleted={() => {
            setDeleting(undefined)
            nav.clear()
            setDetailOpen(false)
          }}
        />
      )}
      {approval && <ApprovalDialog approval={approval} onConfirm={approveAndStart} onCancel={cancelApproval} />}
    </>
  )
}

function Placeholder({ count }: { count: number }) {
  const { t } = useTranslation('forwarding')
  return (
    <aside aria-label={t('detail.placeholderTitle')} className="flex flex-1 flex-col">
      {count > 1 ? (
        <EmptyState title={t('detail.multi', { count })} description={t('detail.multiHint')} />
      ) : (
        <EmptyState title={t('detail.placeholderTitle')} description={t('detail.placeholder')} />
      )}
    </aside>
  )
}
