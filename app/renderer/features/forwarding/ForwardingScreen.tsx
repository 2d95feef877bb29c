/*
 * Shows the port forwarding rules as a searchable list with a detail pane, and lets the person
 * create, edit, duplicate, delete and switch them. The screen component holds which rule is being
 * edited and which rows are about to be deleted; each of these values opens its dialog when set
 * and closes it when cleared. Starting a rule goes through `useRuleSwitch`, which can produce an
 * approval that has to be confirmed first. Row menus and the detail pane share one list of
 * actions, so both offer the same choices for a rule.
 */
import { useCallback, useState } from 'react'
import { useTranslation } from 'react-i18next'
import type { FwdApproval } from '#contract/ipc/views/forwards'
import { messageOf } from '#core-model/errors'
import { bracketAddress } from '#core-model/hosts/host-address'
import { ruleMapping } from '../../format/forwards.ts'
import { invoke } from '../../bridge.ts'
import { navigateTo } from '../../frame/navigation.ts'
import { counted } from '../../i18n/i18n.ts'
import { Button } from '../../kit/controls/Button.tsx'
import { PointerSwitch } from '../../kit/controls/Switch.tsx'
import { Badge } from '../../kit/display/Badge.tsx'
import { EmptyState } from '../../kit/display/EmptyState.tsx'
import { GlyphTile } from '../../kit/display/GlyphTile.tsx'
import { Notice } from '../../kit/display/Notice.tsx'
import { VaultBadge } from '../../kit/display/VaultBadge.tsx'
import { useSubmit } from '../../kit/forms/submit.ts'
import { VaultNote } from '../../kit/forms/VaultNote.tsx'
import { useHandler } from '../../kit/handler.ts'
import { ForwardingIcon, PlusIcon } from '../../kit/icons.tsx'
import { ConfirmDialog } from '../../kit/layers/ConfirmDialog.tsx'
import type { ActionEntry, MenuEntry } from '../../kit/layers/menu-entries.ts'
import { toast } from '../../kit/layers/toast.ts'
import { EmptyDetail } from '../../kit/screens/EmptyDetail.tsx'
import { ListRow } from '../../kit/screens/ListRow.tsx'
import { ListSearch } from '../../kit/screens/ListSearch.tsx'
import { useRecordList } from '../../kit/screens/record-list.ts'
import { type RecordRowProps, RecordList } from '../../kit/screens/RecordList.tsx'
import { ScreenHeader } from '../../kit/screens/ScreenHeader.tsx'
import { deleteRecords } from '../../workspace/deletion.ts'
import { openUrl, useRuleSwitch } from './actions.ts'
import { browserUrls, ruleName } from './present.ts'
import { type Rule, type RuleRow, useRuleRows, useRuleState } from './rows.ts'
import { RuleDetail } from './RuleDetail.tsx'
import { RuleEditor } from './RuleEditor.tsx'

export function ForwardingScreen() {
  const { t } = useTranslation(['forwarding', 'common'])
  const { rows, hosts, writableHosts, source } = useRuleRows()
  // A non-empty `approval` opens the approval dialog at the end of the screen. Confirming runs
  // `approveAndStart`, and closing it runs `cancelApproval`.
  const { toggle, restart, approval, approveAndStart, cancelApproval } = useRuleSwitch()
  const list = useRecordList(rows)
  const toggleRow = useHandler(toggle)
  // Memoized on `toggleRow` alone, so opening a dialog or changing the selection does not by
  // itself give the list a new render function.
  const renderRow = useCallback(
    (row: RuleRow, listed: RecordRowProps) => <RuleItem {...listed} row={row} onToggle={() => toggleRow(row.rule)} />,
    [toggleRow],
  )
  // Undefined means closed, 'new' opens an empty editor, and a rule opens that rule. A new rule is
  // offered just the writable hosts, whereas an existing one gets all `hosts`, since a view-only
  // rule can be opened here too.
  const [editing, setEditing] = useState<Rule | 'new'>()
  // Holds the rows themselves, not the current selection, so the dialog keeps its subject if the
  // selection changes while it is open.
  const [deleting, setDeleting] = useState<readonly RuleRow[]>()
  const { single } = list
  const count = list.selected.length
  // Without a writable host no rule can be created: the new-rule button is disabled, and the empty
  // state leads to the hosts screen instead.
  const hasHosts = writableHosts.length > 0

  // Handles its own errors with a toast, which is why callers can discard the promise.
  async function duplicate({ id }: Rule): Promise<void> {
    try {
      const copy = await invoke('entities.duplicate', { id })
      // The copy is revealed whatever its type. The type check that follows narrows the returned
      // record to a rule, which `ruleName` needs.
      list.reveal(copy.id)
      if (copy.type === 'port_forward_rule')
        toast({ variant: 'success', title: t('toast.duplicated', { name: ruleName(t, copy) }) })
    } catch (error) {
      toast({ variant: 'error', title: t('toast.duplicateFailed'), description: messageOf(error) })
    }
  }

  // A view-only row gets a single entry that opens the same editor under the label "view". It
  // keeps the id 'edit' and loses duplicate and delete.
  function actionsOf(row: RuleRow): ActionEntry[] {
    const open = { id: 'edit', onSelect: () => setEditing(row.rule) }
    if (row.viewOnly) return [{ ...open, label: t('actions.view') }]
    return [
      { ...open, label: t('actions.edit') },
      { id: 'duplicate', label: t('actions.duplicate'), onSelect: () => void duplicate(row.rule) },
      {
        id: 'delete',
        label: t('common:actions.delete'),
        danger: true,
        // Deletes the row whose menu was used. Deleting a selection goes through the list's
        // `onDelete`, which passes its rows to the same state.
        onSelect: () => setDeleting([row]),
      },
    ]
  }

  // The same button is used in the header and in the empty state.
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
  // Once loading has ended with an empty list, the header drops its button and search, and the
  // empty state offers the next step. While the source is pending they stay, so they don't appear
  // late.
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
        rowHeight={72}
        renderRow={renderRow}
        menuOf={actionsOf}
        canDelete={({ viewOnly }) => !viewOnly}
        onDelete={setDeleting}
        onEdit={() => {
          // The return value tells the list whether there was one row to edit. With none or
          // several selected, `single` is undefined, so the editor stays closed and the result is
          // false.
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
          <RuleDetail
            row={row}
            actions={actionsOf(row)}
            onToggle={() => toggle(row.rule)}
            onRestart={() => restart(row.rule)}
            onBack={onBack}
          />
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
            // Reveals the saved rule by its id, so a newly created one is brought up in the list
            // as well.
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
            // The deleted rows may still be selected, so the selection is cleared together with
            // the dialog.
            list.deselect()
          }}
        />
      )}
      {approval && <ApprovalDialog approval={approval} onConfirm={approveAndStart} onCancel={cancelApproval} />}
    </div>
  )
}

interface RuleItemProps extends RecordRowProps {
  row: RuleRow
  onToggle: () => void
}

/**
 * `isOneOfSeveral` is taken out here because it affects just the menu; the other list props pass
 * through to `ListRow`.
 */
function RuleItem({ row, isOneOfSeveral, onToggle, ...listed }: RuleItemProps) {
  const { t } = useTranslation('forwarding')
  const { rule, hostName, viewOnly } = row
  const { menu } = listed
  const { status, isRunning, dot, problem } = useRuleState(row)
  const name = ruleName(t, rule)
  // One link per browser address of the rule in its current status. The URL doubles as the entry's
  // id.
  const links = browserUrls(rule, status).map((url) => ({
    id: url,
    label: t('menu.openIn', { url }),
    onSelect: () => openUrl(url),
  }))
  // The menu of a deleted rule is empty, and has to stay so.
  const withLinks = (entries: MenuEntry[]) =>
    isOneOfSeveral || entries.length === 0 ? entries : [...links, ...entries]
  // `listed` is spread first so that `menu` and `rowProps` below can replace its values. The menu
  // stays a function, so links and entries are joined when it is called, and a row without a menu
  // stays without one. A double click does the same as the switch.
  return (
    <ListRow
      {...listed}
      title={name}
      badge={
        <>
          <Badge>{t(`kind.${rule.kind}`)}</Badge>
          <VaultBadge vaultId={rule.vaultId} />
          {viewOnly && <Badge tone="neutral">{t('readOnly')}</Badge>}
        </>
      }
      subtitle={ruleMapping(t, rule, hostName)}
      monoSubtitle
      state={dot}
      problem={problem}
      leading={<GlyphTile glyph={<ForwardingIcon />} tone={isRunning ? 'primary' : 'neutral'} />}
      trailing={
        <PointerSwitch key={rule.id} label={t('switchLabel', { name })} checked={isRunning} onToggle={onToggle} />
      }
      menu={menu && (() => withLinks(menu()))}
      menuLabel={t('actions.moreFor', { name })}
      rowProps={{ ...listed.rowProps, onDoubleClick: onToggle }}
    />
  )
}

interface DeleteRulesDialogProps {
  /** Has at least one row. */
  rows: readonly RuleRow[]
  onDeleted: () => void
  onCancel: () => void
}

/**
 * With one row the texts name the rule, by its label or else by its mapping. With three rows, they
 * give the count of 3 instead.
 */
function DeleteRulesDialog({ rows, onDeleted, onCancel }: DeleteRulesDialogProps) {
  const { t } = useTranslation(['forwarding', 'common'])
  const { rule, hostName } = rows[0]!
  const count = rows.length
  // The toast title is composed before the deletion, while the rule's data is at hand, and handed
  // to `deleteRecords`. If that reports no success, `onDeleted` is skipped, so the dialog stays
  // open and the selection is kept.
  const { submit, isBusy } = useSubmit(true, async () => {
    const title = t('toast.deleted', { ...counted(count), name: ruleName(t, rule) })
    const ids = rows.map(({ id }) => id)
    if (await deleteRecords(ids, title)) onDeleted()
  })
  return (
    <ConfirmDialog
      open
      destructive
      title={count > 1 ? t('deleteManyTitle', { count }) : t('deleteTitle')}
      description={
        count > 1
          ? t('deleteManyDescription', { count })
          : t('deleteDescription', { label: rule.label || ruleMapping(t, rule, hostName) })
      }
      confirmLabel={t('common:actions.delete')}
      busy={isBusy}
      onConfirm={submit}
      onCancel={onCancel}
    >
      <VaultNote vaultIds={rows.map((row) => row.rule.vaultId)} use="delete" />
    </ConfirmDialog>
  )
}

/**
 * The approval is passed back unchanged on confirm, so what gets started is the object that was
 * displayed.
 */
interface ApprovalDialogProps {
  approval: FwdApproval
  onConfirm: (approval: FwdApproval) => void
  onCancel: () => void
}

/** Shows only data from the approval, so that the person approves exactly what they read. */
function ApprovalDialog({ approval, onConfirm, onCancel }: ApprovalDialogProps) {
  const { t } = useTranslation('forwarding')
  // Destination fields can be missing, and they become empty text before they reach the translated
  // sentences.
  const { kind, bindAddress, bindPort: port, destHost = '', destPort = '', vaultName, target } = approval
  const host = target?.label ?? t('approve.unknownHost')
  // Shared by the description and the exposure warning, so both state the same addresses and
  // ports. The warning has one wording for remote forwards and another for the other kinds.
  const ends = { bind: bracketAddress(bindAddress), port, host, dest: bracketAddress(destHost), destPort }
  return (
    <ConfirmDialog
      open
      title={t('approve.title')}
      description={t('approve.description')}
      confirmLabel={t('approve.confirm')}
      onConfirm={() => onConfirm(approval)}
      onCancel={onCancel}
    >
      <div className="flex flex-col gap-3 wrap-anywhere">
        {approval.shared && <p>{vaultName ? t('approve.shared', { vault: vaultName }) : t('approve.sharedUnknown')}</p>}
        <p>{t(`approve.what.${kind}`, ends)}</p>
        {approval.exposed && (
          <Notice tone="danger">
            {t(kind === 'remote' ? 'approve.exposed.remote' : 'approve.exposed.local', ends)}
          </Notice>
        )}
        {target && (
          <p className="text-sm text-muted select-text">
            {target.port === null
              ? t('approve.through', { host, address: target.address })
              : t('approve.throughPort', { host, address: target.address, port: target.port })}{' '}
            {target.hostKeys.length > 0
              ? t('approve.hostKeys', { keys: target.hostKeys.join(', ') })
              : t('approve.noHostKeys')}
          </p>
        )}
      </div>
    </ConfirmDialog>
  )
}
