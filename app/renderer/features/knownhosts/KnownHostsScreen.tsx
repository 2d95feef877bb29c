/*
 * Lists the known host entries with search, selection and a detail view, and lets the person
 * import, revoke, restore and remove them. One HostLinks object, built from the hosts, their
 * places and the personal vault, connects entries with saved hosts for the list, the rows and the
 * details. Revoking and removing go through state: a menu action stores its subject, which opens a
 * question, and the confirmed action clears it again after success. Restoring runs at once, and
 * importing has its own busy state.
 */
import { useCallback, useMemo, useState } from 'react'
import { useTranslation } from 'react-i18next'
import type { KnownHost } from '#core-model/hosts/hosts'
import { splitKnownHost } from '#core-model/hosts/known-hosts'
import { personalVault } from '#core-model/records/personal-vault'
import { invoke } from '../../bridge.ts'
import { DATE, DATE_AND_TIME, formatDate } from '../../format/dates.ts'
import { showHost } from '../../frame/show-host.ts'
import { counted } from '../../i18n/i18n.ts'
import { copyText } from '../../kit/clipboard.ts'
import { Button } from '../../kit/controls/Button.tsx'
import { Badge } from '../../kit/display/Badge.tsx'
import { CodeBlock } from '../../kit/display/CodeBlock.tsx'
import { EmptyState } from '../../kit/display/EmptyState.tsx'
import { Fact } from '../../kit/display/Fact.tsx'
import { GlyphTile } from '../../kit/display/GlyphTile.tsx'
import { HelpText } from '../../kit/display/HelpText.tsx'
import { UsageList } from '../../kit/display/UsageList.tsx'
import { VaultBadge } from '../../kit/display/VaultBadge.tsx'
import { pickPath } from '../../kit/file-dialogs.ts'
import { useSubmit } from '../../kit/forms/submit.ts'
import { VaultNote } from '../../kit/forms/VaultNote.tsx'
import { ViewOnlyNotice } from '../../kit/forms/ViewOnlyNotice.tsx'
import { KnownHostsIcon, Spinner } from '../../kit/icons.tsx'
import { type ConfirmDialogProps, ConfirmDialog } from '../../kit/layers/ConfirmDialog.tsx'
import type { ActionEntry } from '../../kit/layers/menu-entries.ts'
import { attempt, toast } from '../../kit/layers/toast.ts'
import { DetailActions } from '../../kit/screens/DetailActions.tsx'
import { DetailFrame } from '../../kit/screens/DetailFrame.tsx'
import { DetailSection } from '../../kit/screens/DetailSection.tsx'
import { DetailTitle } from '../../kit/screens/DetailTitle.tsx'
import { EmptyDetail } from '../../kit/screens/EmptyDetail.tsx'
import { ListRow } from '../../kit/screens/ListRow.tsx'
import { ListSearch } from '../../kit/screens/ListSearch.tsx'
import { type RecordRowProps, RecordList } from '../../kit/screens/RecordList.tsx'
import { ScreenHeader } from '../../kit/screens/ScreenHeader.tsx'
import { isViewOnly, updateEntity, useHosts, useKnownHosts, useVaults } from '../../state/entities.ts'
import { hostName } from '../../state/host-names.ts'
import { useHostContext } from '../../state/host-resolver.ts'
import { deleteRecords } from '../../workspace/deletion.ts'
import { askToImport } from '../../workspace/dialogs.ts'
import { importWithToast } from '../../workspace/imports.ts'
import { useEntryList, useHostPlaces, useLinkedHosts } from './entries.ts'
import { HostLinks } from './host-links.ts'
import { type KnownHostView, entryName, isHashed } from './names.ts'

export function KnownHostsScreen() {
  const { t } = useTranslation('knownhosts')
  const entries = useKnownHosts()
  const { data: hosts } = useHosts()
  const { data: vaults } = useVaults()
  // Undefined until the vaults have loaded, which the memo below then picks up as a change.
  const personalVaultId = personalVault(vaults ?? [])?.id
  const places = useHostPlaces(hosts)
  // Rebuilt only when one of its inputs changes. A new object on each render would also give
  // renderRow a new identity each time.
  const links = useMemo(() => new HostLinks(hosts ?? [], places, personalVaultId), [hosts, places, personalVaultId])
  const list = useEntryList(entries.data, links)
  // The entry the revoke question is about; undefined means that the question is closed.
  const [toRevoke, askRevoke] = useState<KnownHostView>()
  // Holds a list, because the question serves both the menu of a single entry and the deletion of
  // a selection.
  const [toRemove, askRemove] = useState<KnownHostView[]>()
  const [isImporting, setImporting] = useState(false)

  const count = list.selected.length
  // Decides in one place whether an entry may be changed: for its menu, for deletion from the list
  // and for the notice in the details.
  const isWritable = ({ vaultId }: KnownHost) => !isViewOnly(vaults, vaultId)
  // Accepts undefined, because the texts of both questions are built even while they are closed.
  const nameOf = (entry: KnownHost | undefined) => (entry ? entryName(entry, links.known(entry)) : '')
  // Describes the entries the question was asked about: their count and the name of the first.
  // With nothing to remove, the count is 0 and the name is empty.
  const removed = { ...counted(toRemove?.length ?? 0), name: nameOf(toRemove?.[0]) }

  // Revokes an entry or takes that back. Revoking stores the current marker in revokedFrom, and
  // taking it back restores that marker and drops the field. An entry marked 'cert-authority' thus
  // becomes 'revoked' and later 'cert-authority' again. Revoke only entries that are not revoked
  // yet, or the marker to return to would be lost.
  async function mark(entry: KnownHostView, marker: 'revoked' | 'none') {
    // The default covers revoked entries that have no earlier marker stored; they go back to
    // 'none'.
    const { revokedFrom = 'none', ...others } = entry
    await updateEntity(
      entry,
      marker === 'revoked' ? { ...others, marker, revokedFrom: entry.marker } : { ...others, marker: revokedFrom },
    )
    // Reached only after the update succeeded, so a failed one leaves the question open. When a
    // revocation is taken back, no question is open and this changes nothing.
    askRevoke(undefined)
    toast({
      title: t(marker === 'revoked' ? 'toast.revoked' : 'toast.unrevoked', { name: nameOf(entry) }),
      variant: 'success',
    })
  }

  // Removes the given entries together with their siblings: those in the same vault with the same
  // host name, public key and marker. Removing one entry for a machine thus also removes the one
  // for another port, but an entry with a different marker or in another vault stays.
  async function remove(doomed: readonly KnownHost[]) {
    // The same key may be saved for several ways to the machine, and each of them would vouch for it.
    const keyOf = ({ vaultId, hostPattern, publicKey, marker }: KnownHost) =>
      [vaultId, splitKnownHost(hostPattern).name, publicKey, marker].join(' ')
    const keys = new Set(doomed.map(keyOf))
    // Goes through all loaded entries, not just the filtered or selected ones, so siblings hidden
    // by the search are found too.
    const ids = (entries.data ?? []).filter((entry) => keys.has(keyOf(entry))).map(({ id }) => id)
    // If nothing was deleted, the question and the selection stay as they are.
    if (!(await deleteRecords(ids, t('toast.removed', removed)))) return
    askRemove(undefined)
    list.deselect()
  }

  async function importFile() {
    const path = await pickPath({ title: t('import.pickFile'), startIn: 'knownHosts' })
    // No file was picked, so the import ends before the buttons turn busy.
    if (path === undefined) return
    setImporting(true)
    await attempt(async () => {
      // Runs once or twice on the same path. Each run gets its own call of importWithToast, which
      // supplies the import id for the request.
      const read = (extras?: string[]) =>
        importWithToast(t('import.running'), (importId) => invoke('knownHosts.importFile', { importId, path, extras }))
      let report = await read()
      // The first run may report extras. The person is then asked about them, and is told if the
      // file holds nothing else, which is when others is 0.
      if (report?.extras) {
        const extras = await askToImport({ extras: report.extras, isOnlyExtras: report.others === 0 })
        // Declining ends the import without a second run. This return leaves only the callback, so
        // the busy state is still reset below.
        if (!extras) return
        // Replaces the first report, so the count in the final toast is that of the second run.
        report = await read(extras)
      }
      if (!report) return
      // A report without known hosts counts as 0 and leads to the toast for nothing new.
      const count = report.created.known_host ?? 0
      if (count === 0) toast({ title: t('import.nothingNew') })
      else toast({ title: t('import.success', { count }), variant: 'success' })
    })
    setImporting(false)
  }

  // Builds the actions for both the menu of a row and the detail view, so the two offer the same
  // rights. An entry that cannot be written gets the copy action alone. Revoking and removing
  // merely open their questions.
  function actionsOf(entry: KnownHostView): ActionEntry[] {
    // The detail view filters this action out by its id, so the two must stay in step.
    const copy = {
      id: 'copy',
      label: t('actions.copyFingerprint'),
      onSelect: () => void copyText(entry.fingerprintSha256, t('toast.copied')),
    }
    if (!isWritable(entry)) return [copy]
    return [
      copy,
      entry.marker === 'revoked'
        ? { id: 'marker', label: t('actions.unrevoke'), onSelect: () => void attempt(() => mark(entry, 'none')) }
        : { id: 'marker', label: t('actions.revoke'), onSelect: () => askRevoke(entry) },
      { id: 'remove', label: t('actions.remove'), danger: true, onSelect: () => askRemove([entry]) },
    ]
  }

  // Keeps its identity until the links or vaults change, so the list can tell when its rows need
  // to be drawn anew.
  const renderRow = useCallback(
    (entry: KnownHostView, row: RecordRowProps) => (
      <KnownHostItem {...row} entry={entry} links={links} readOnly={isViewOnly(vaults, entry.vaultId)} />
    ),
    [links, vaults],
  )

  // Shared by the button in the header and the one in the empty state, so both turn busy during an
  // import.
  const importButton = { busy: isImporting, onClick: () => void importFile() }
  return (
    <div className="flex h-full flex-col">
      <ScreenHeader
        title={t('title')}
        subtitle={t('intro')}
        actions={<Button {...importButton}>{t('toolbar.import')}</Button>}
        toolbar={
          (entries.isPending || !list.isEmpty) && (
            <ListSearch list={list} label={t('toolbar.search')} placeholder={t('toolbar.searchPlaceholder')} />
          )
        }
      />
      <RecordList
        list={list}
        name="known-host"
        label={t('list.label')}
        source={entries}
        rowHeight={72}
        renderRow={renderRow}
        menuOf={actionsOf}
        canDelete={isWritable}
        onDelete={askRemove}
        selectionTexts={{
          bar: t('select.bar'),
          count: t('select.count', { count }),
          clear: t('select.clear'),
          delete: t('select.remove'),
          menuDelete: t('menu.removeMany', { count }),
        }}
        empty={
          <EmptyState
            icon={<KnownHostsIcon />}
            title={t('empty.title')}
            description={t('empty.description')}
            action={
              <Button variant="primary" {...importButton}>
                {t('empty.import')}
              </Button>
            }
          />
        }
        noResults={{
          title: t('search.noResultsTitle'),
          description: t('search.noResultsDescription'),
          clear: t('search.clear'),
        }}
        detail={(entry, onBack) => (
          <KnownHostDetail
            entry={entry}
            links={links}
            readOnly={!isWritable(entry)}
            actions={actionsOf(entry)}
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
      <Question
        subject={toRevoke}
        title={t('confirm.revokeTitle')}
        description={t('confirm.revokeDescription', { name: nameOf(toRevoke) })}
        confirmLabel={t('actions.revoke')}
        act={(entry) => mark(entry, 'revoked')}
        onCancel={() => askRevoke(undefined)}
      />
      <Question
        subject={toRemove}
        vaultIds={toRemove?.map(({ vaultId }) => vaultId)}
        title={t('confirm.removeTitle', removed)}
        description={t('confirm.removeDescription', removed)}
        confirmLabel={t('actions.remove')}
        act={remove}
        onCancel={() => askRemove(undefined)}
      />
    </div>
  )
}

interface QuestionProps<Subject> extends Pick<
  ConfirmDialogProps,
  'title' | 'description' | 'confirmLabel' | 'onCancel'
> {
  /**
   * Opens the dialog when set and closes it when undefined.
   */
  subject: Subject | undefined
  /** Of what is removed. */
  vaultIds?: string[]
  /**
   * Has to clear the subject after success, since the question does not close itself. Both mark
   * and remove do so as their last steps.
   */
  act: (subject: Subject) => Promise<void>
}

/** A confirmation that stays open while its action runs, and after an error. */
function Question<Subject>({ subject, vaultIds, act, ...dialog }: QuestionProps<Subject>) {
  // The subject is checked again because the dialog is rendered without one too. Running the
  // action through attempt leaves the reporting of errors to it, while isBusy covers the whole
  // run.
  const { submit, isBusy } = useSubmit(true, async () => subject && attempt(() => act(subject)))
  return (
    <ConfirmDialog {...dialog} open={subject !== undefined} destructive busy={isBusy} onConfirm={submit}>
      {vaultIds && <VaultNote vaultIds={vaultIds} use="delete" />}
    </ConfirmDialog>
  )
}

interface KnownHostItemProps extends RecordRowProps {
  entry: KnownHost
  links: HostLinks
  readOnly: boolean
}

/** More than fit into a row. A wildcard may match thousands. */
const NAMED_HOSTS = 20

/**
 * Draws an entry as a list row. The props that are not taken out here belong to the list and are
 * handed on to the row unchanged.
 */
function KnownHostItem({ entry, links, readOnly, ...row }: KnownHostItemProps) {
  const { t } = useTranslation('knownhosts')
  // Undefined while the hosts are being looked up, and an empty list if none belongs to the entry.
  // The texts below depend on this difference.
  const linked = useLinkedHosts(links, entry)
  const name = entryName(entry, linked)
  // Cut before the names are built, so a wildcard that matches 3000 hosts costs 20 names and not
  // 3000.
  const names = linked?.slice(0, NAMED_HOSTS).map(hostName).join(', ')
  // With one linked host the text for a single host is used, with two or more the plural one.
  // During the lookup the value is undefined, and the filter below keeps it and its separator out
  // of the meta line.
  const owners =
    linked &&
    (linked.length === 0
      ? t('list.noSavedHost')
      : t(linked.length === 1 ? 'list.savedHost' : 'list.savedHosts', { name: names, names }))
  return (
    <ListRow
      {...row}
      menuLabel={t('actions.moreFor', { name })}
      leading={<GlyphTile tone={entry.marker === 'revoked' ? 'neutral' : 'primary'} glyph={<KnownHostsIcon />} />}
      title={name}
      badge={
        <>
          <EntryBadges entry={entry} />
          <VaultBadge vaultId={entry.vaultId} />
          {readOnly && <Badge tone="neutral">{t('list.readOnly')}</Badge>}
        </>
      }
      subtitle={entry.fingerprintSha256}
      monoSubtitle
      meta={[t('list.added', { date: formatDate(entry.createdAt, DATE) }), owners].filter(Boolean).join(' · ')}
    />
  )
}

/**
 * Shared by the row and the detail view, so both show the same badges. An entry without a marker
 * has just the one for its key type.
 */
function EntryBadges({ entry: { keyType, marker } }: { entry: KnownHost }) {
  const { t } = useTranslation('knownhosts')
  return (
    <>
      <Badge tone="neutral">{keyType}</Badge>
      {marker === 'revoked' && <Badge tone="danger">{t('markers.revoked')}</Badge>}
      {marker === 'cert-authority' && <Badge>{t('markers.certAuthority')}</Badge>}
    </>
  )
}

/**
 * The entry's rights are already settled by the screen: readOnly adds a notice, and the actions
 * arrive reduced to the permitted ones.
 */
interface KnownHostDetailProps {
  entry: KnownHost
  links: HostLinks
  readOnly: boolean
  /** The actions of the entry's menu. */
  actions: readonly ActionEntry[]
  onBack: () => void
}

/**
 * Shows an entry with the facts about its key and the saved hosts it belongs to. The hosts also
 * supply the name and, for a hashed entry, the port.
 */
function KnownHostDetail({ entry, links, readOnly, actions, onBack }: KnownHostDetailProps) {
  const { t } = useTranslation('knownhosts')
  const { sshPortOf } = useHostContext()
  const linked = useLinkedHosts(links, entry)
  const name = entryName(entry, linked)
  // The hash of a hashed entry includes the port, so only a host that matches it tells which.
  const port = isHashed(entry) && linked?.[0] ? sshPortOf(linked[0]) : undefined
  // The port has a row of its own only when a linked host supplied it. An entry that is not hashed
  // never gets this row, and a hashed one gets it once a host has been found.
  return (
    <DetailFrame label={name} onBack={onBack}>
      <DetailTitle
        title={name}
        badges={
          <>
            <EntryBadges entry={entry} />
            <VaultBadge always vaultId={entry.vaultId} />
          </>
        }
      />
      {/* The fingerprint has its own button to copy it. */}
      <DetailActions actions={actions.filter(({ id }) => id !== 'copy')} />
      {readOnly && <ViewOnlyNotice />}
      {isHashed(entry) && <HelpText>{t('detail.hashedHint')}</HelpText>}
      <dl className="grid grid-cols-2 gap-4 *:first:col-span-2">
        <Fact label={t('detail.fingerprint')}>
          <CodeBlock>{entry.fingerprintSha256}</CodeBlock>
        </Fact>
        {port !== undefined && <Fact label={t('detail.port')}>{port}</Fact>}
        <Fact label={t('detail.keyType')}>{entry.keyType}</Fact>
        <Fact label={t('detail.added')}>{formatDate(entry.createdAt, DATE_AND_TIME)}</Fact>
        {entry.comment && <Fact label={t('detail.comment')}>{entry.comment}</Fact>}
      </dl>
      <DetailSection title={t('detail.savedHost')}>
        {linked ? (
          <UsageList
            links={linked}
            label={hostName}
            onOpen={({ id }) => showHost(id)}
            empty={t('detail.noSavedHost')}
          />
        ) : (
          <Spinner className="text-muted" />
        )}
      </DetailSection>
    </DetailFrame>
  )
}
