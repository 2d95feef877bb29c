/*
 * Draws the keychain screen: a tab bar over a searchable list of keys, identities or certificates
 * with a detail pane, or a panel for hardware keys. The chosen tab selects the source, which feeds
 * one list state shared by the search field, the rows and the selection. Rows, menus, detail panes
 * and buttons do not change records here; they ask for a dialog through one state value, so a new
 * request replaces the open one. Requests from elsewhere in the app arrive as screen intents and
 * go through the same tab, selection and dialog state.
 */
import type { TFunction } from 'i18next'
import { AtSign, FileBadge } from 'lucide-react'
import { useCallback, useMemo, useState } from 'react'
import { useTranslation } from 'react-i18next'
import { personalVault } from '#core-model/records/personal-vault'
import { findIn } from '#core-model/records/vault-records'
import { labelled } from '../../format/labelled.ts'
import { i18n } from '../../i18n/i18n.ts'
import {
  type CertificateView,
  type IdentityView,
  type KeyView,
  certStatus,
  isSecurityKeyType,
  keyTypeLabel,
} from '../../keys/key-facts.ts'
import { Button } from '../../kit/controls/Button.tsx'
import { SegmentedControl } from '../../kit/controls/SegmentedControl.tsx'
import { Badge } from '../../kit/display/Badge.tsx'
import { EmptyState } from '../../kit/display/EmptyState.tsx'
import { GlyphTile } from '../../kit/display/GlyphTile.tsx'
import { VaultBadge } from '../../kit/display/VaultBadge.tsx'
import { KeychainIcon, PlusIcon, icon } from '../../kit/icons.tsx'
import { DetailPlaceholder } from '../../kit/screens/DetailPlaceholder.tsx'
import { type ListRowProps, ListRow } from '../../kit/screens/ListRow.tsx'
import { ListSearch } from '../../kit/screens/ListSearch.tsx'
import { useRecordList } from '../../kit/screens/record-list.ts'
import { type RecordRowProps, RecordList } from '../../kit/screens/RecordList.tsx'
import { ScreenHeader } from '../../kit/screens/ScreenHeader.tsx'
import { isViewOnly, byId, useCertificates, useIdentities, useKeysList, useVaults } from '../../state/entities.ts'
import { useScreenIntent } from '../../state/intents.ts'
import { useAppInfo } from '../../state/queries.ts'
import { type KeychainActions, type KeychainDialog, itemActions } from './actions.ts'
import { CertificateDetail } from './certificates/CertificateDetail.tsx'
import { IdentityDetail } from './identities/IdentityDetail.tsx'
import { type KeychainItem, type KeychainTab, type KeysById, type ListTab, TAB_OF, searchableItems } from './items.ts'
import { HardwareKeysPanel } from './keys/HardwareKeysPanel.tsx'
import { KeyDetail } from './keys/KeyDetail.tsx'
import { OpenDialog } from './OpenDialog.tsx'

/**
 * The tabs that have a record source. The hardware tab is left out because it has none and appears
 * only on some devices.
 */
const LIST_TABS = ['keys', 'identities', 'certificates'] as const

export function KeychainScreen() {
  const { t } = useTranslation('keychain')
  const [tab, setTab] = useState<KeychainTab>('keys')
  const [dialog, setDialog] = useState<KeychainDialog>()
  // Date.now is passed as the initializer, so the time is read once when the screen mounts. Rows
  // and the certificate detail thus judge validity against the same moment, and a certificate that
  // runs out while the screen stays open keeps its status until the next mount.
  const [now] = useState(Date.now)
  // The three sources are read whatever the tab is. Hooks must run in the same order on each
  // render, and the identity and certificate tabs need the keys as well.
  const sources = { keys: useKeysList(), identities: useIdentities(), certificates: useCertificates() }
  const { data: vaults } = useVaults()
  // Stays false until the app info has loaded, so the hardware tab can appear a little later than
  // the others.
  const hasHardware = useAppInfo().data?.capabilities.includes('hwkey') ?? false

  const keys = byId(sources.keys.data)
  const items = tab === 'hardware' ? undefined : sources[tab].data
  // The empty array is made inside the memo on purpose. As a dependency it would be a new value on
  // each render while the data loads, and the memo would never hold.
  const list = useRecordList(useMemo(() => searchableItems(items ?? [], keys), [items, keys]))
  const { single, selected } = list
  const isWritable = ({ vaultId }: KeychainItem) => !isViewOnly(vaults, vaultId)
  // The default vault for new records and for the hardware panel. It is undefined while the vaults
  // load.
  const vaultId = personalVault(vaults ?? [])?.id

  // Clears the search and the selection along with the tab change, because both refer to records
  // of the tab being left.
  function switchTo(next: KeychainTab) {
    setTab(next)
    list.setQuery('')
    list.deselect()
  }

  const actions: KeychainActions = {
    open: setDialog,
    // Sets the tab directly and not through switchTo, whose deselect would work against the
    // selection made here.
    reveal(next, id) {
      setTab(next)
      list.reveal(id)
    },
    back: () => list.setDetailOpen(false),
  }

  // Handles a request to show something on this screen. For example, tab "identities" with a
  // select id and edit set switches the tab, selects the record and opens its editor. The result
  // tells whether the request was handled.
  useScreenIntent('keychain', ({ tab: wanted, select, edit, action }) => {
    // An edit needs the identity record itself, so the request is declined while identities load.
    // This check has to come before any state change, or a declined request would be half carried
    // out.
    if (edit && sources.identities.isPending) return false
    // A request for the hardware tab on a device without that capability leaves the current tab in
    // place.
    if (wanted && wanted !== tab && (wanted !== 'hardware' || hasHardware)) switchTo(wanted)
    // An id without a tab is taken as the id of a key.
    if (select && wanted !== 'hardware') actions.reveal(wanted ?? 'keys', select)
    // An id that matches no identity opens no editor, but the request still counts as handled.
    const identity = edit ? sources.identities.data?.find(({ id }) => id === select) : undefined
    if (identity) setDialog({ kind: 'identity', identity })
    // Comes last, so when a request has both edit and action, the dialog of the action is the one
    // that stays.
    if (action) setDialog({ kind: action })
    return true
  })

  // Returns whether the edit command was handled here. It is false unless exactly one key is the
  // current record; for a key in a view-only vault it is true although no dialog opens.
  function renameSelected(): boolean {
    if (single?.type !== 'key') return false
    if (isWritable(single)) setDialog({ kind: 'rename', key: single })
    return true
  }

  function drawDetail(item: KeychainItem) {
    const shared = { actions, readOnly: !isWritable(item) }
    if (item.type === 'key') return <KeyDetail {...shared} keyRow={item} />
    // The lookup gets the item's own vault as well as the key id. The result can be missing, and
    // the detail panes are given it as it is.
    const keyRow = findIn(item.vaultId, keys, item.keyId)
    if (item.type === 'identity') return <IdentityDetail {...shared} identity={item} keyRow={keyRow} />
    return <CertificateDetail {...shared} certificate={item} keyRow={keyRow} now={now} />
  }

  // Memoized so that the rows get the same function until keys, time or vaults change. It calls
  // isViewOnly itself because isWritable is a new function on each render and would defeat the
  // memo as a dependency.
  const renderRow = useCallback(
    (item: KeychainItem, row: RecordRowProps) => (
      <ItemRow {...row} item={item} keys={keys} now={now} readOnly={isViewOnly(vaults, item.vaultId)} />
    ),
    [keys, now, vaults],
  )

  const sections = hasHardware ? ([...LIST_TABS, 'hardware'] as const) : LIST_TABS
  // Counts as having rows while the source is loading, so that the header does not show the intro
  // text and then swap it for the search field. When this is false, the add buttons leave the
  // header and the empty state offers them.
  const hasRows = tab !== 'hardware' && (sources[tab].isPending || !list.isEmpty)
  const adding = { hasKeys: keys.size > 0, open: setDialog }
  // The key on RecordList remounts it for each tab, so state held inside the component does not
  // carry over to another kind of record. The list state from useRecordList lives in this screen
  // and survives, which is why switchTo resets it by hand.
  return (
    <div className="flex h-full flex-col">
      <ScreenHeader
        title={t('title')}
        subtitle={!hasRows && t(`intro.${tab}`)}
        actions={hasRows && <AddButtons tab={tab} {...adding} />}
        toolbar={
          <>
            <SegmentedControl
              aria-label={t('tabsLabel')}
              value={tab}
              options={sections.map((value) => ({ value, label: t(`tabs.${value}`) }))}
              onChange={switchTo}
            />
            {hasRows && (
              <ListSearch
                list={list}
                label={t(`search.${tab}`)}
                placeholder={t('search.placeholder')}
                results={t('search.results', { count: list.rows.length })}
              />
            )}
          </>
        }
      />
      {tab === 'hardware' ? (
        <HardwareKeysPanel vaultId={vaultId} />
      ) : (
        <RecordList
          key={tab}
          list={list}
          name="keychain"
          label={t(`list.${tab}`)}
          source={sources[tab]}
          rowHeight={72}
          renderRow={renderRow}
          menuOf={(item) => itemActions(item, !isWritable(item), actions, t)}
          canDelete={isWritable}
          onDelete={(doomed) => setDialog({ kind: 'delete', items: doomed })}
          onEdit={renameSelected}
          selectionTexts={{
            bar: t('select.bar'),
            count: t('select.count', { count: selected.length }),
            clear: t('select.clear'),
            delete: t('select.delete'),
            menuDelete: t(`${tab}.delete`),
          }}
          empty={<EmptySection tab={tab} {...adding} toKeys={() => switchTo('keys')} />}
          noResults={{
            title: t('search.noResultsTitle'),
            description: t('search.noResultsDescription'),
            clear: t('search.clear'),
          }}
          detail={drawDetail}
          placeholder={<DetailPlaceholder tab={tab} count={selected.length} />}
        />
      )}
      {dialog && (
        <OpenDialog
          dialog={dialog}
          vaultId={vaultId}
          reveal={actions.reveal}
          onDeleted={list.deselect}
          // A request that ends after its dialog was closed must not close the next dialog.
          onClose={() => setDialog((current) => (current === dialog ? undefined : current))}
        />
      )}
    </div>
  )
}

interface ItemRowProps extends RecordRowProps {
  item: KeychainItem
  keys: KeysById
  now: number
  readOnly: boolean
}

type RowTexts = Pick<ListRowProps, 'badge' | 'subtitle' | 'monoSubtitle' | 'meta'> & { title: string }

function ItemRow({ item, keys, now, readOnly, ...row }: ItemRowProps) {
  const { t } = useTranslation('keychain')
  const Picture = ITEM_ICONS[TAB_OF[item.type]]
  const texts =
    item.type === 'key'
      ? keyTexts(item, t)
      : item.type === 'identity'
        ? identityTexts(item, keys, t)
        : certificateTexts(item, keys, now, t)
  // The badge comes after the spread texts and replaces theirs, so the type badges are repeated
  // here, followed by the vault and the read-only mark.
  return (
    <ListRow
      {...row}
      {...texts}
      menuLabel={t('list.actions', { label: texts.title })}
      leading={<GlyphTile glyph={<Picture />} />}
      badge={
        <>
          {texts.badge}
          <VaultBadge vaultId={item.vaultId} />
          {readOnly && <Badge tone="neutral">{t('list.readOnly')}</Badge>}
        </>
      }
    />
  )
}

function keyTexts(key: KeyView, t: TFunction<'keychain'>): RowTexts {
  // Whether a passphrase is saved matters only for an encrypted key; any other key gets the "none"
  // text.
  return {
    title: key.label,
    badge: (
      <>
        <Badge tone="neutral">{keyTypeLabel(key)}</Badge>
        {isSecurityKeyType(key.keyType) && <Badge>{t('keys.securityKeyBadge')}</Badge>}
      </>
    ),
    subtitle: key.fingerprintSha256,
    monoSubtitle: true,
    meta: t(
      key.encrypted ? (key.hasPassphrase ? 'keys.passphraseSaved' : 'keys.passphrasePrompt') : 'keys.passphraseNone',
    ),
  }
}

function identityTexts(
  { label, username, keyId, hasPassword }: IdentityView,
  keys: KeysById,
  t: TFunction<'keychain'>,
): RowTexts {
  const keyLabel = keys.get(keyId ?? '')?.label ?? i18n.t('common:field.deleted')
  // Decided by the id and not by the lookup. An identity whose key is gone names it as deleted,
  // while one that never had a key says so.
  const login = keyId ? labelled(t('identities.key'), keyLabel) : t('identities.noKey')
  return { title: label, subtitle: username, meta: hasPassword ? `${login} · ${t('identities.withPassword')}` : login }
}

function certificateTexts(
  certificate: CertificateView,
  keys: KeysById,
  now: number,
  t: TFunction<'keychain'>,
): RowTexts {
  const keyLabel = findIn(certificate.vaultId, keys, certificate.keyId)?.label ?? i18n.t('common:field.deleted')
  // A valid certificate has no badge, so only those that need attention stand out.
  const badges = {
    valid: undefined,
    expiring: <Badge tone="warning">{t('certificates.expiringSoon')}</Badge>,
    expired: <Badge tone="danger">{t('certificates.expired')}</Badge>,
  }
  // An empty key id field falls back to the key label, and an empty principal list to the text for
  // any principal. Both are empty strings and not null at that point, hence ||.
  return {
    title: certificate.keyIdField || keyLabel,
    badge: badges[certStatus(certificate.validBefore, now)],
    subtitle: certificate.principals.join(', ') || t('certificates.anyPrincipal'),
    meta: labelled(t('certificates.key'), keyLabel),
  }
}

interface AddButtonsProps extends Pick<KeychainActions, 'open'> {
  tab: ListTab
  hasKeys: boolean
}

/** For the header, where the primary button comes last. */
function AddButtons(props: AddButtonsProps) {
  // toReversed returns a copy. On the keys tab the header shows security key, import, generate,
  // while the empty state keeps generate first.
  return useAddButtons(props).toReversed()
}

function EmptySection({ toKeys, ...props }: AddButtonsProps & { toKeys: () => void }) {
  const { t } = useTranslation('keychain')
  const buttons = useAddButtons(props)
  // The hook returns no buttons only on the certificates tab when there are no keys. The empty
  // state then explains this and leads to the keys tab.
  const needsKey = buttons.length === 0
  const Picture = ITEM_ICONS[props.tab]
  return (
    <EmptyState
      icon={<Picture />}
      title={t(`${props.tab}.empty`)}
      description={t(needsKey ? 'certificates.emptyNoKeys' : `${props.tab}.emptyBody`)}
      action={
        needsKey ? (
          <Button variant="primary" onClick={toKeys}>
            {t('certificates.toKeys')}
          </Button>
        ) : (
          buttons
        )
      }
    />
  )
}

/**
 * Pairs of a dialog kind and a label key for each tab. The first pair becomes the primary button
 * with the plus icon, so the order matters. The const assertion keeps the kinds literal, which
 * lets them be passed on as a dialog request.
 */
const BUTTONS = {
  keys: [
    ['generate', 'keys.generate'],
    ['import', 'keys.import'],
    ['securityKey', 'keys.importSecurityKey'],
  ],
  identities: [['identity', 'identities.add']],
  certificates: [['certificate', 'certificates.attach']],
} as const

function useAddButtons({ tab, hasKeys, open }: AddButtonsProps) {
  const { t } = useTranslation('keychain')
  // A certificate is attached to a key, so without keys there is nothing to offer. The return
  // stands after the translation hook, which must run on each render.
  if (tab === 'certificates' && !hasKeys) return []
  return BUTTONS[tab].map(([kind, label], at) => (
    <Button key={kind} variant={at === 0 ? 'primary' : 'secondary'} onClick={() => open({ kind })}>
      {at === 0 && <PlusIcon />}
      {t(label)}
    </Button>
  ))
}

/**
 * Keyed by tab, so a row finds its icon through TAB_OF and the empty state by its tab.
 */
const ITEM_ICONS = { keys: KeychainIcon, identities: icon(AtSign), certificates: icon(FileBadge) }
