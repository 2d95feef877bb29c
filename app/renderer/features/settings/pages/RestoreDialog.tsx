/*
 * Shows a restore plan in a confirm dialog and hands back what the person picked. Two lists are
 * held as state here: the ids of the ticked shared vaults and the ids of the allowed file extras.
 * The list of extras spans all vaults, and the lines about changes read it too, so ticking an
 * extra can bring a line back. Nothing leaves the dialog until it is confirmed, when both lists go
 * to the caller together. The counts are turned into text by two helpers, one of which is exported
 * for use elsewhere.
 */
import type { TFunction } from 'i18next'
import { type ReactNode, useState } from 'react'
import { useTranslation } from 'react-i18next'
import type { RestorePlanView, SnapshotCounts } from '#contract/ipc/views/data'
import type { RestoreChoices } from '#core-model/records/restore-plan'
import { Checkbox } from '../../../kit/controls/Checkbox.tsx'
import { Notice } from '../../../kit/display/Notice.tsx'
import { ConfirmDialog } from '../../../kit/layers/ConfirmDialog.tsx'
import { useVaultName } from '../../../state/entities.ts'
import { FileExtras } from '../FileExtras.tsx'

interface RestoreDialogProps {
  title: string
  description: string
  plan: RestorePlanView
  /** The reason of the snapshot that is taken first, as the list of snapshots names it. */
  undoReason: string
  busy: boolean
  onRestore: (choices: RestoreChoices) => void
  onCancel: () => void
}

/** Shows what a snapshot or a backup would change. The person's own vaults come back, and others as chosen. */
export function RestoreDialog({ plan, undoReason, busy, onRestore, onCancel, ...texts }: RestoreDialogProps) {
  const { t } = useTranslation('settings')
  const [vaultIds, setVaultIds] = useState<string[]>([])
  const [extras, setExtras] = useState<string[]>([])
  const nameOf = useVaultName()
  const vaults = plan.vaults.map((vault) => ({ ...vault, name: nameOf(vault.name, vault.isShared) }))
  // A vault that is not shared counts as chosen without its id being in `vaultIds`, so that list
  // carries shared vaults only. With one own and one shared vault and nothing ticked, the button
  // is enabled and `vaultIds` is sent as an empty list.
  const isChosen = ({ id, isShared }: VaultPlan) => !isShared || vaultIds.includes(id)

  // Builds a new array each time, because React would skip the render if the same array were
  // changed in place.
  function choose(vaultId: string, isTicked: boolean) {
    setVaultIds(isTicked ? [...vaultIds, vaultId] : vaultIds.filter((id) => id !== vaultId))
  }

  // Cancelling is ignored while `busy`, so the dialog can't be dismissed by the person in the
  // middle of a restore.
  return (
    <ConfirmDialog
      {...texts}
      open
      confirmLabel={t('backups.restore')}
      confirmDisabled={vaults.length > 0 && !vaults.some(isChosen)}
      busy={busy}
      onConfirm={() => onRestore({ vaultIds, extras })}
      onCancel={() => !busy && onCancel()}
    >
      <div className="flex flex-col gap-3">
        {vaults.length + plan.refused === 0 && <p>{t('backups.planNothing')}</p>}
        {plan.refused > 0 && <p>{t('backups.planRefused', { count: plan.refused })}</p>}
        {vaults.map((vault) => (
          <section key={vault.id} aria-label={vault.name} className="flex flex-col gap-2">
            {vault.isShared ? (
              <Checkbox
                label={
                  <span className="flex flex-col">
                    <span className="font-medium">{t('backups.sharedVault', { vault: vault.name })}</span>
                    <span className="text-sm text-muted">
                      {t(vault.isHere ? 'backups.sharedHint' : 'backups.awayHint')}
                    </span>
                  </span>
                }
                checked={isChosen(vault)}
                onCheckedChange={(isTicked) => choose(vault.id, isTicked)}
              />
            ) : (
              vaults.length > 1 && <h3 className="font-medium">{vault.name}</h3>
            )}
            <Changes vault={vault} allowed={extras} />
            {isChosen(vault) && <FileExtras extras={vault.extras} allowed={extras} onChange={setExtras} />}
          </section>
        ))}
        <Notice>{t('backups.planUndo', { reason: undoReason })}</Notice>
      </div>
    </ConfirmDialog>
  )
}

type VaultPlan = RestorePlanView['vaults'][number]

/**
 * The first entry of each pair is also the name of the counts in the vault's plan, which is how
 * `Changes` looks them up.
 */
const PLAN_PARTS = [
  ['add', 'backups.planAdd'],
  ['change', 'backups.planChange'],
  ['remove', 'backups.planRemove'],
] as const

function Changes({ vault, allowed }: { vault: VaultPlan; allowed: readonly string[] }): ReactNode {
  const { t } = useTranslation('settings')
  // A file from elsewhere replaces nothing unless the person ticks it.
  const isRefused = vault.extras.some(({ id, kind }) => kind === 'replacements' && !allowed.includes(id))
  // Parts with a total of 0 are left out, and so are changes as long as one replacement is not
  // ticked. With 2 to add, 1 to change, 0 to remove and an unticked replacement, only the line for
  // the 2 remains. If no part is left, the empty list hides itself through its class.
  const parts = PLAN_PARTS.filter(([part]) => vault[part].total > 0 && !(part === 'change' && isRefused))
  return (
    <ul className="list-disc pl-5 empty:hidden">
      {parts.map(([part, text]) => (
        <li key={part}>{t(text, { count: vault[part].total, detail: planDetail(t, vault[part]) })}</li>
      ))}
    </ul>
  )
}

const KINDS = ['hosts', 'keys', 'snippets'] as const

/**
 * Names each kind even when its count is 0, unlike `planDetail`.
 */
export const countsLabel = (t: TFunction<'settings'>, counts: SnapshotCounts): string =>
  KINDS.map((kind) => t(`backups.${kind}`, { count: counts[kind] })).join(' · ')

/** Lists only the types with a count above 0. */
function planDetail(t: TFunction<'settings'>, counts: SnapshotCounts): string {
  // Whatever the three named kinds don't cover becomes `others`: a total of 10 with 4 hosts, 3
  // keys and 1 snippet leaves 2.
  const all = { ...counts, others: counts.total - counts.hosts - counts.keys - counts.snippets }
  return [...KINDS, 'others' as const]
    .filter((kind) => all[kind] > 0)
    .map((kind) => t(`backups.${kind}`, { count: all[kind] }))
    .join(' · ')
}
