/*
 * Presents the session logs as a list with search, vault filter and sorting, next to the details
 * of the selected log. The screen holds the state: which log is being commented on, which logs
 * await a confirmed deletion, and whether the logging dialog is open. Row menus, detail actions
 * and list callbacks only set that state or start a call; the dialogs at the end of the markup
 * react to it. Changes go through the bridge first, and the logs are fetched again afterwards, so
 * rows show stored values rather than guesses.
 */
import { type ReactNode, useCallback, useEffect, useId, useState } from 'react'
import { useTranslation } from 'react-i18next'
import { isSharedVault } from '#core-model/records/approvals'
import { LOG_COMMENT_MAX_LENGTH } from '#core-model/terminal/session-log'
import { invoke } from '../../bridge.ts'
import { DATE_AND_TIME, formatDate } from '../../format/dates.ts'
import { formatEta } from '../../format/bytes.ts'
import { formatLogSize, formatLimit } from '../../format/logs.ts'
import { joinSentences } from '../../format/sentences.ts'
import { openSettingsSection } from '../../frame/navigation.ts'
import { counted } from '../../i18n/i18n.ts'
import { Button } from '../../kit/controls/Button.tsx'
import { PointerButton } from '../../kit/controls/PointerButton.tsx'
import { useHandler } from '../../kit/handler.ts'
import { Select } from '../../kit/controls/Select.tsx'
import { Textarea } from '../../kit/controls/Textarea.tsx'
import { Badge } from '../../kit/display/Badge.tsx'
import { EmptyState } from '../../kit/display/EmptyState.tsx'
import { GlyphTile } from '../../kit/display/GlyphTile.tsx'
import { HelpText } from '../../kit/display/HelpText.tsx'
import { Field } from '../../kit/forms/Field.tsx'
import { useForm } from '../../kit/forms/form-state.ts'
import { FormDialog } from '../../kit/forms/FormDialog.tsx'
import { SettingsGroup } from '../../kit/forms/SettingsGroup.tsx'
import { useSubmit } from '../../kit/forms/submit.ts'
import { ViewOnlyNotice } from '../../kit/forms/ViewOnlyNotice.tsx'
import { LogsIcon, StarIcon } from '../../kit/icons.tsx'
import { ConfirmDialog } from '../../kit/layers/ConfirmDialog.tsx'
import { Dialog } from '../../kit/layers/Dialog.tsx'
import type { ActionEntry, SubmenuEntry } from '../../kit/layers/menu-entries.ts'
import { attempt, toast } from '../../kit/layers/toast.ts'
import { DetailActions } from '../../kit/screens/DetailActions.tsx'
import { DetailFrame } from '../../kit/screens/DetailFrame.tsx'
import { DetailTitle } from '../../kit/screens/DetailTitle.tsx'
import { EmptyDetail } from '../../kit/screens/EmptyDetail.tsx'
import { ListRow } from '../../kit/screens/ListRow.tsx'
import { ListSearch } from '../../kit/screens/ListSearch.tsx'
import { RecordList, type RecordRowProps } from '../../kit/screens/RecordList.tsx'
import { ScreenHeader } from '../../kit/screens/ScreenHeader.tsx'
import { VaultLoggingRows } from '../../logs/VaultLoggingRows.tsx'
import { forgetKept } from '../../state/kept.ts'
import { isViewOnly, useVaults } from '../../state/entities.ts'
import { useSetting } from '../../state/settings.ts'
import { useTeamPolicy } from '../../state/team-policy.ts'
import { tabs } from '../../workspace/tabs.ts'
import {
  type LogFormat,
  type LogSort,
  type LogView,
  exportLog,
  logName,
  useAuthorOf,
  useLogList,
  useLogs,
} from './logs.ts'
import { LogViewer } from './LogViewer.tsx'

/**
 * The filter's value for no restriction. It is turned into undefined before it reaches useLogList,
 * so it is never looked up as a vault id.
 */
const ALL_VAULTS = 'all'

export function LogsScreen() {
  const { t } = useTranslation(['logs', 'common', 'teamPolicy'])
  const logs = useLogs()
  const { data: vaults } = useVaults()
  const policy = useTeamPolicy()
  const [vaultId, setVaultId] = useState(ALL_VAULTS)
  const [sort, setSort] = useState<LogSort>('date')
  const list = useLogList(logs.data, vaultId === ALL_VAULTS ? undefined : vaultId, sort)
  // The log as it was when its comment dialog was opened; undefined means no dialog. A later
  // refetch does not update this copy, which is why saveComment looks the bookmark up again.
  const [commented, setCommented] = useState<LogView>()
  // The logs waiting for confirmation; undefined closes the dialog. It is an array because the
  // list can hand over a whole selection, while the delete action passes an array of one.
  const [toDelete, askDelete] = useState<LogView[]>()
  const [isLoggingOpen, setLoggingOpen] = useState(false)

  const storageMb = useSetting('recording.storageMb')
  // Adds up all loaded logs, regardless of the vault filter, because it is compared with the
  // storage limit. Logs of 1000 and 2500 bytes give 3500. It is 0 until the logs are loaded, and
  // then the sentence about space is left out.
  const size = logs.data?.reduce((sum, { byteLength }) => sum + byteLength, 0) ?? 0

  const { single, selected } = list
  const count = selected.length
  // Write access belongs to the vault, so all logs of a vault share the answer. Menus, detail
  // actions, deletion from the list and editing all ask here; a new action that changes a log
  // should do the same.
  const isWritable = (log: LogView) => !isViewOnly(vaults, log.vaultId)
  // An empty host label is also passed as undefined, which ?? would not do.
  const openInTab = (log: LogView) => void tabs.openLogViewer(log.id, log.hostLabel || undefined)
  // Covers the vault filter only, not the search or sorting. It keeps the toolbar visible when the
  // chosen vault has no logs, since the user could not switch back otherwise.
  const isFiltered = vaultId !== ALL_VAULTS

  /** Uses the current bookmark, which may have changed while the comment was being written. */
  const saveComment = (log: LogView, comment: string) =>
    annotate(log, { bookmarked: logs.data?.find(({ id }) => id === log.id)?.bookmarked ?? log.bookmarked, comment })

  // Serves both the star and the comment dialog. The bookmark is sent every time, so a caller that
  // only changes the comment must supply the present flag; toggling the star leaves the comment
  // out. If the call rejects, the lines after it are skipped and an open comment dialog keeps its
  // text.
  async function annotate(log: LogView, change: { bookmarked: boolean; comment?: string }) {
    await invoke('logs.bookmark', { logId: log.id, ...change })
    setCommented(undefined)
    await logs.refetch()
  }

  // Values for the texts of the confirmation and the toast. The name is that of the first log,
  // even if several are to be deleted, and empty if there are none.
  const deleted = { ...counted(toDelete?.length ?? 0), name: toDelete?.[0] ? logName(toDelete[0]) : '' }
  // The vaults that lose a log. Logs marked localOnly add nothing, and the set removes repeats:
  // two logs of vault A and a local-only one of vault B give just A. The confirmation then names
  // those that are shared.
  const deletedFrom = new Set(toDelete?.flatMap(({ localOnly, vaultId: id }) => (localOnly ? [] : id)))
  const sharedBy = vaults?.filter((vault) => isSharedVault(vault) && deletedFrom.has(vault.id)) ?? []
  const deletion = useSubmit(toDelete !== undefined, () =>
    attempt(async () => {
      // The assertion holds because the confirmation is open only while toDelete is set.
      await invoke('logs.delete', { logIds: toDelete!.map(({ id }) => id) })
      // Runs only after the deletion has succeeded. After a failure, the dialog stays open and the
      // selection remains, so the user can try again.
      askDelete(undefined)
      list.deselect()
      // Still has the right count and name although toDelete was just cleared, because deleted is
      // a constant of the render in which this callback was created.
      toast({ title: t('toast.deleted', deleted), variant: 'success' })
      await logs.refetch()
    }),
  )

  // Builds the export entries for the row menu and the detail submenu, so that the team policy
  // applies in both places.
  function exportsOf(log: LogView): ActionEntry[] {
    // Without a block this is falsy, and spreading it into an entry adds nothing. With one, the
    // entries stay visible but disabled, and their description names the team, or has an empty
    // name if there is none.
    const block = policy.plaintextExport([log.vaultId])
    const blocked = block && {
      disabled: true,
      description: t('teamPolicy:plaintext.blocked', { team: block.teamName ?? '' }),
    }
    const entry = (format: LogFormat, label: string): ActionEntry => ({
      id: format,
      label,
      // The spread of blocked comes last, so that nothing set above it can enable a blocked entry
      // again.
      onSelect: () => void exportLog(log, format),
      ...blocked,
    })
    return [entry('txt', t('export.asText')), entry('cast', t('export.asCast'))]
  }

  // The label is a parameter because the row menu uses a text with an ellipsis and the detail view
  // one without.
  const commentAction = (log: LogView, label: string): ActionEntry => ({
    id: 'comment',
    label,
    onSelect: () => setCommented(log),
  })
  const deleteAction = (log: LogView): ActionEntry => ({
    id: 'delete',
    label: t('common:actions.delete'),
    danger: true,
    onSelect: () => askDelete([log]),
  })
  // Sends the opposite of the flag in the log it is given, so callers have to pass the log as
  // currently listed. The star in the row and the menu entry both come through here.
  const bookmark = useHandler((log: LogView) => void attempt(() => annotate(log, { bookmarked: !log.bookmarked })))
  // Kept between renders, so that typing a comment or opening a dialog does not give the list a
  // new function. It has to change with the vaults, since they decide whether a row is read-only.
  const renderRow = useCallback(
    (log: LogView, row: RecordRowProps) => (
      <LogItem {...row} log={log} readOnly={isViewOnly(vaults, log.vaultId)} onBookmark={() => bookmark(log)} />
    ),
    [vaults, bookmark],
  )

  // Opening and exporting are offered for every log. Bookmark, comment and delete change the log
  // and are added only if its vault is writable.
  const menuOf = (log: LogView) => [
    { id: 'open', label: t('actions.openInTab'), onSelect: () => openInTab(log) },
    ...exportsOf(log),
    ...(isWritable(log)
      ? [
          {
            id: 'bookmark',
            label: t(log.bookmarked ? 'actions.unbookmark' : 'actions.bookmark'),
            onSelect: () => bookmark(log),
          },
          commentAction(log, t('actions.commentEllipsis')),
          deleteAction(log),
        ]
      : []),
  ]
  // Unlike the row menu, this groups the exports in a submenu and has no bookmark entry. The same
  // write check applies.
  const detailActionsOf = (log: LogView) => [
    { id: 'open', label: t('actions.openInTab'), onSelect: () => openInTab(log) },
    { id: 'export', label: t('export.menu'), submenu: exportsOf(log) },
    ...(isWritable(log) ? [commentAction(log, t('actions.comment')), deleteAction(log)] : []),
  ]

  // Names of the vaults that record sessions, for the text of the empty list. With none, that text
  // says that logging is off.
  const logged = vaults?.filter(({ loggingEnabled }) => loggingEnabled).map(({ name }) => name) ?? []

  return (
    <div className="flex h-full flex-col">
      <ScreenHeader
        title={t('title')}
        subtitle={t('intro')}
        actions={<Button onClick={() => setLoggingOpen(true)}>{t('actions.logging')}</Button>}
        toolbar={
          (logs.isPending || !list.isEmpty || isFiltered) && (
            <>
              <ListSearch list={list} label={t('search.label')} placeholder={t('search.placeholder')} />
              <Select
                aria-label={t('filters.vault')}
                className="w-44"
                value={vaultId}
                options={[
                  { value: ALL_VAULTS, label: t('filters.allVaults') },
                  ...(vaults ?? []).map(({ id, name }) => ({ value: id, label: name })),
                ]}
                onValueChange={setVaultId}
              />
              <Select
                aria-label={t('filters.sort')}
                className="w-50"
                value={sort}
                options={[
                  { value: 'date', label: t('filters.sortDate') },
                  { value: 'bookmarked', label: t('filters.sortBookmarked') },
                ]}
                onValueChange={setSort}
              />
            </>
          )
        }
      />
      <RecordList
        list={list}
        name="log"
        label={t('title')}
        source={logs}
        rowHeight={72}
        contents={{ render: ({ id }) => <LogViewer logId={id} place={id} />, show: t('detail.show') }}
        renderRow={renderRow}
        menuOf={menuOf}
        canDelete={isWritable}
        onDelete={askDelete}
        onOpen={openInTab}
        onEdit={() => {
          // Editing a log means editing its comment. With no single log selected, or one in a
          // view-only vault, nothing opens and the result is false.
          if (!single || !isWritable(single)) return false
          setCommented(single)
          return true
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
            icon={<LogsIcon />}
            title={t('empty.title')}
            description={joinSentences(
              t('empty.description'),
              logged.length > 0 ? t('empty.loggingOn', { names: logged.join(', ') }) : t('empty.loggingOff'),
            )}
            action={<Button onClick={() => openSettingsSection('logs')}>{t('empty.openSettings')}</Button>}
          />
        }
        noResults={{
          title: t('search.noResultsTitle'),
          description: t('search.noResultsDescription'),
          clear: t('search.clear'),
        }}
        clearFilters={isFiltered ? () => setVaultId(ALL_VAULTS) : undefined}
        detail={(log, onBack, text) => (
          <LogDetail log={log} readOnly={!isWritable(log)} actions={detailActionsOf(log)} onBack={onBack}>
            {text}
          </LogDetail>
        )}
        placeholder={
          <EmptyDetail
            label={t('detail.placeholderTitle')}
            title={count > 1 ? t('detail.multi', { count }) : t('detail.placeholderTitle')}
            description={t(count > 1 ? 'detail.multiHint' : 'detail.placeholder')}
          />
        }
      />
      {commented && (
        <CommentDialog
          comment={commented.comment}
          onSave={(comment) => saveComment(commented, comment)}
          onClose={() => setCommented(undefined)}
        />
      )}
      <ConfirmDialog
        open={toDelete !== undefined}
        destructive
        busy={deletion.isBusy}
        title={t('confirm.deleteTitle', deleted)}
        description={joinSentences(
          t('confirm.deleteDescription', deleted),
          sharedBy.length > 0 &&
            t('confirm.deleteShared', { ...deleted, names: sharedBy.map(({ name }) => name).join(', ') }),
        )}
        confirmLabel={t('common:actions.delete')}
        onCancel={() => askDelete(undefined)}
        onConfirm={deletion.submit}
      />
      <Dialog
        open={isLoggingOpen}
        onOpenChange={setLoggingOpen}
        title={t('logging.title')}
        description={joinSentences(
          t('logging.description'),
          t('vaultLogging.kept'),
          size > 0 && t('space', { size: formatLogSize(size), limit: formatLimit(storageMb) }),
        )}
        footer={
          <Button variant="primary" onClick={() => setLoggingOpen(false)}>
            {t('common:actions.close')}
          </Button>
        }
      >
        <SettingsGroup>
          <VaultLoggingRows />
        </SettingsGroup>
      </Dialog>
    </div>
  )
}

interface LogItemProps extends RecordRowProps {
  log: LogView
  /**
   * Decides how the bookmark is shown: as a button that can be clicked, or as an icon that merely
   * states it.
   */
  readOnly: boolean
  onBookmark: () => void
}

/**
 * The list's own props are spread first, so the values set here take precedence. The row keeps no
 * copy of the bookmark; its star changes when the list renders it with refetched data.
 */
function LogItem({ log, readOnly, onBookmark, ...row }: LogItemProps) {
  const { t } = useTranslation(['logs', 'sessions'])
  const { protocol, startedAt, endedAt, byteLength, comment, bookmarked } = log
  const name = logName(log)
  // The hook returns a function, which is applied to the log at once. An empty author is filtered
  // out of the meta line together with its separator.
  const author = useAuthorOf()(log)
  return (
    <ListRow
      {...row}
      menuLabel={t('actions.moreFor', { name })}
      leading={<GlyphTile tone="primary" glyph={<LogsIcon />} />}
      title={name}
      badge={
        <>
          <Badge tone="neutral">{t(`sessions:protocol.${protocol}`)}</Badge>
          {readOnly && <Badge tone="neutral">{t('list.readOnly')}</Badge>}
        </>
      }
      subtitle={`${formatDate(startedAt, DATE_AND_TIME)} · ${formatEta(endedAt - startedAt)}`}
      meta={[author, formatLogSize(byteLength), comment].filter(Boolean).join(' · ')}
      trailing={
        readOnly ? (
          // Keeps its space when empty, so that all rows are aligned.
          <span className="grid size-control-sm place-content-center text-warning">
            {bookmarked && (
              <span role="img" aria-label={t('actions.bookmarked')}>
                <StarIcon filled />
              </span>
            )}
          </span>
        ) : (
          <>
            {bookmarked && <span className="sr-only">{t('actions.bookmarked')}</span>}
            <PointerButton
              label={t(bookmarked ? 'actions.unbookmark' : 'actions.bookmark')}
              className={bookmarked ? 'text-warning' : 'text-subtle'}
              onClick={onBookmark}
            >
              <StarIcon filled={bookmarked} />
            </PointerButton>
          </>
        )
      }
    />
  )
}

interface LogDetailProps {
  log: LogView
  readOnly: boolean
  /**
   * Already limited to what the user may do with this log, as readOnly only controls the notice.
   */
  actions: readonly (ActionEntry | SubmenuEntry)[]
  onBack: () => void
  /** The text of the log. */
  children: ReactNode
}

/**
 * The text comes in as children instead of being rendered here, so the list decides whether it is
 * shown, while the kept state of the viewer is cleared here.
 */
function LogDetail({ log, readOnly, actions, onBack, children }: LogDetailProps) {
  const { t } = useTranslation(['sessions', 'logs'])
  const { protocol, startedAt, endedAt, byteLength, deviceName, comment } = log
  const name = logName(log)
  // Contains a hook call, so it must stay above any early return. Empty entries are removed before
  // joining: without author and device, three facts and two separators remain.
  const facts = [
    formatDate(startedAt, DATE_AND_TIME),
    formatEta(endedAt - startedAt),
    formatLogSize(byteLength),
    useAuthorOf()(log),
    deviceName && t('logs:device', { name: deviceName }),
  ]
  // The viewer in the list keeps its search and position under the log's id, so they survive
  // hiding the text. They are dropped when another log is shown or the details close. On closing,
  // the viewer stores its position in the cleanup of a layout effect, which runs before this one,
  // so forgetting comes last. Log tabs use their pane id and are not affected.
  useEffect(() => () => forgetKept(log.id), [log.id])
  return (
    <DetailFrame label={name} onBack={onBack}>
      <DetailTitle title={name} badges={<Badge tone="neutral">{t(`protocol.${protocol}`)}</Badge>}>
        <HelpText>{facts.filter(Boolean).join(' · ')}</HelpText>
        {comment && <p className="wrap-anywhere whitespace-pre-wrap select-text">{comment}</p>}
      </DetailTitle>
      <DetailActions actions={actions} />
      {readOnly && <ViewOnlyNotice />}
      {children}
    </DetailFrame>
  )
}

interface CommentDialogProps {
  comment: string
  /** The dialog closes after this has succeeded. */
  onSave: (comment: string) => Promise<unknown>
  onClose: () => void
}

/**
 * Rendered only while a log is being commented on, so each opening starts with a new form filled
 * from that log.
 */
function CommentDialog({ comment, onSave, onClose }: CommentDialogProps) {
  const { t } = useTranslation(['logs', 'common'])
  const id = useId()
  // Submitting passes the form's values, not the original prop. The promise of onSave is returned,
  // so the form can wait for the save and learn of a failure.
  const form = useForm({ values: { comment }, submit: (values) => onSave(values.comment) })
  return (
    <FormDialog
      open
      onOpenChange={onClose}
      title={t('comment.title')}
      submitLabel={t('common:actions.save')}
      {...form.dialog}
    >
      <Field label={t('comment.label')} htmlFor={id} help="logs.comment">
        <Textarea
          id={id}
          autoFocus
          rows={3}
          spellCheck
          maxLength={LOG_COMMENT_MAX_LENGTH}
          value={form.values.comment}
          onChange={({ target }) => form.change({ comment: target.value })}
        />
      </Field>
    </FormDialog>
  )
}
