import { useMemo } from 'react'
import { useTranslation } from 'react-i18next'
import { invoke } from '../../../bridge.ts'
import { DATE_AND_TIME, formatDate } from '../../../format/dates.ts'
import { i18n } from '../../../i18n/i18n.ts'
import { cn } from '../../../kit/cn.ts'
import { Button } from '../../../kit/controls/Button.tsx'
import { Notice } from '../../../kit/display/Notice.tsx'
import { pickSavePath } from '../../../kit/file-dialogs.ts'
import { helpScope } from '../../../kit/help/help-scope.ts'
import { InfoTip } from '../../../kit/help/InfoTip.tsx'
import { Dialog } from '../../../kit/layers/Dialog.tsx'
import { attempt, toast } from '../../../kit/layers/toast.ts'
import { Table } from '../../../kit/screens/Table.tsx'
import { useVaults } from '../../../state/entities.ts'
import { useHostNames } from '../../../state/host-names.ts'
import { useTeamPolicy } from '../../../state/team-policy.ts'
import { useLastUsed } from '../model/last-used.ts'
import type { HostsDialogProps } from '../screen/dialog-props.ts'
import { type InventoryRow, inventoryCsv, inventoryRows } from './inventory.ts'

const COLUMNS = ['host', 'os', 'version', 'arch', 'lastSeen'] as const

export function InventoryDialog({ library: { hosts }, onClose }: HostsDialogProps<'inventory'>) {
  const { t } = useTranslation(['hosts', 'common'])
  const lastUsed = useLastUsed()
  const nameOf = useHostNames()
  const rows = useMemo(() => inventoryRows(hosts, lastUsed, nameOf), [hosts, lastUsed, nameOf])
  const { kept, team } = useExportable(rows)
  const count = kept ? rows.length - kept.length : 0

  const footer = (
    <>
      <span {...helpScope} className="mr-auto flex items-center gap-1.5">
        <Button disabled={!kept?.length} onClick={() => kept && void attempt(() => exportCsv(kept))}>
          {t('inventory.export')}
        </Button>
        <InfoTip help="inventory.export" label={t('inventory.export')} />
      </span>
      <Button autoFocus variant="primary" onClick={onClose}>
        {t('common:actions.close')}
      </Button>
    </>
  )
  const title = t('inventory.title')
  return (
    <Dialog open onOpenChange={onClose} size="xl" title={title} description={t('inventory.body')} footer={footer}>
      {count > 0 && (
        <Notice>{team ? t('inventory.leftOut', { count, team }) : t('inventory.leftOutTeams', { count })}</Notice>
      )}
      <Table
        label={title}
        columns="grid-cols-[1fr_7rem_4.5rem_6.5rem_10.5rem]"
        headings={COLUMNS.map((column) => t(`inventory.col.${column}`))}
        rows={rows}
        renderCells={(row) => <Cells row={row} />}
      />
    </Dialog>
  )
}

function Cells({ row: { label, address, os, version, arch, lastSeen } }: { row: InventoryRow }) {
  const { t } = useTranslation('hosts')
  return (
    <>
      <span role="cell" title={`${label} ${address}`}>
        <span className="mr-1 font-semibold">{label}</span>{' '}
        <span className="font-mono text-sm text-muted">{address}</span>
      </span>
      <span role="cell" title={os ?? undefined} className={cn(os === null && 'text-muted')}>
        {os ?? t('inventory.unknown')}
      </span>
      <span role="cell" title={version ?? undefined}>
        {version}
      </span>
      <span role="cell" className="font-mono text-sm">
        {arch}
      </span>
      <span role="cell" className="text-muted tabular-nums">
        {lastSeen === null ? t('inventory.never') : formatDate(lastSeen, DATE_AND_TIME)}
      </span>
    </>
  )
}

/**
 * The rows that may be exported unencrypted, once the vaults are loaded, and the team that prevents the rest if it is
 * only one.
 */
function useExportable(rows: readonly InventoryRow[]): { kept?: InventoryRow[]; team?: string | null } {
  const { data: vaults } = useVaults()
  const policy = useTeamPolicy()
  return useMemo(() => {
    if (!vaults) return {}
    const shown = new Set(rows.map(({ vaultId }) => vaultId))
    const blocked = vaults.filter(
      ({ id, teamId }) => teamId && shown.has(id) && (!policy.loaded || policy.plaintextExport([id])),
    )
    const blockedIds = new Set(blocked.map(({ id }) => id))
    const block = policy.plaintextExport([...blockedIds])
    const isOneTeam = blocked.every(({ teamId }) => teamId === block?.teamId)
    return {
      kept: rows.filter(({ vaultId }) => !blockedIds.has(vaultId)),
      team: isOneTeam && !block?.unavailable ? block?.teamName : null,
    }
  }, [rows, vaults, policy])
}

async function exportCsv(rows: readonly InventoryRow[]): Promise<void> {
  const path = await pickSavePath({
    title: i18n.t('hosts:inventory.saveTitle'),
    defaultPath: 'velmarch-inventory.csv',
    filters: [{ name: 'CSV', extensions: ['csv'] }],
  })
  if (!path) return
  await invoke('dialog.saveText', { path, text: inventoryCsv(rows) })
  toast({ title: i18n.t('hosts:inventory.saved', { count: rows.length }), variant: 'success' })
}
