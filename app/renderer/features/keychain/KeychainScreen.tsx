import { useMemo, useState } from 'react'
import { useTranslation } from 'react-i18next'
import { SegmentedControl } from '../../kit/controls/SegmentedControl.tsx'
import { DetailPlaceholder } from '../../kit/screens/DetailPlaceholder.tsx'
import { useRecordList } from '../../kit/screens/record-list.ts'
import { ListSearch } from '../../kit/screens/ListSearch.tsx'
import { RecordList } from '../../kit/screens/RecordList.tsx'
import { ScreenHeader } from '../../kit/screens/ScreenHeader.tsx'
import { isViewOnly, useById, useCertificates, useIdentities, useKeysList, useVaults } from '../../state/entities.ts'
import { useScreenIntent } from '../../state/intents.ts'
import { useAppInfo } from '../../state/queries.ts'
import { type KeychainActions, type KeychainDialog, itemActions } from './actions.ts'
import { AddButtons, EmptySection } from './AddButtons.tsx'
import { CertificateDetail } from './certificates/CertificateDetail.tsx'
import { IdentityDetail } from './identities/IdentityDetail.tsx'
import { ItemRow } from './ItemRow.tsx'
import { type KeychainItem, type KeychainTab, defaultVaultId, searchableItems } from './items.ts'
import { HardwareKeysPanel } from './keys/HardwareKeysPanel.tsx'
import { KeyDetail } from './keys/KeyDetail.tsx'
import { OpenDialog } from './OpenDialog.tsx'

const LIST_TABS = ['keys', 'identities', 'certificates'] as const

export function KeychainScreen() {
  const { t } = useTranslation('keychain')
  const [tab, setTab] = useState<KeychainTab>('keys')
  const [dialog, setDialog] = useState<KeychainDialog>()
  const [now] = useState(Date.now)
  const sources = { keys: useKeysList(), identities: useIdentities(), certificates: useCertificates() }
  const { data: vaults } = useVaults()
  const hasHardware = useAppInfo().data?.capabilities.includes('hwkey') ?? false

  const keys = useById(sources.keys.data)
  const items = tab === 'hardware' ? undefined : sources[tab].data
  const list = useRecordList(useMemo(() => searchableItems(items ?? [], keys), [items, keys]))
  const { single, selected } = list
  const isWritable = ({ vaultId }: KeychainItem) => !isViewOnly(vaults, vaultId)
  const vaultId = defaultVaultId(vaults)

  function switchTo(next: KeychainTab) {
    setTab(next)
    list.setQuery('')
    list.deselect()
  }

  const actions: KeychainActions = {
    open: setDialog,
    reveal(next, id) {
      setTab(next)
      list.reveal(id)
    },
    back: () => list.setDetailOpen(false),
  }

  useScreenIntent('keychain', ({ tab: wanted, select, action }) => {
    if (wanted && wanted !== tab && (wanted !== 'hardware' || hasHardware)) switchTo(wanted)
    if (select && wanted !== 'hardware') actions.reveal(wanted ?? 'keys', select)
    if (action) setDialog({ kind: action })
  })

  function renameSelected(): boolean {
    if (single?.type !== 'key') return false
    if (isWritable(single)) setDialog({ kind: 'rename', key: single })
    return true
  }

  function drawDetail(item: KeychainItem) {
    const shared = { actions, readOnly: !isWritable(item) }
    if (item.type === 'key') return <KeyDetail {...shared} keyRow={item} />
    const keyRow = keys.get(item.keyId ?? '')
    if (item.type === 'identity') return <IdentityDetail {...shared} identity={item} keyRow={keyRow} />
    return <CertificateDetail {...shared} certificate={item} keyRow={keyRow} now={now} />
  }

  const sections = hasHardware ? ([...LIST_TABS, 'hardware'] as const) : LIST_TABS
  const hasRows = tab !== 'hardware' && (sources[tab].isPending || !list.isEmpty)
  const adding = { hasKeys: keys.size > 0, open: setDialog }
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
          renderRow={(item, row) => <ItemRow {...row} item={item} keys={keys} now={now} readOnly={!isWritable(item)} />}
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
