/*
 * Lists the deleted vaults of a team that this account owns and offers up to two ways to get each
 * one back. The rows are derived from the trust view: a vault with a record is restored under its
 * own id at once, and one with a copy can become a new vault after a dialog has asked for a name.
 * Both ways end in `refreshTeams`, which fetches the trust state again, and the rows follow from
 * the new view.
 */
import { useId, useState } from 'react'
import { useTranslation } from 'react-i18next'
import type { TeamView } from '#contract/api/teams'
import type { TeamTrustView } from '#core-model/account/team-views'
import { invoke } from '../../../../bridge.ts'
import { DATE, formatDate } from '../../../../format/dates.ts'
import { Button } from '../../../../kit/controls/Button.tsx'
import { ErrorText } from '../../../../kit/display/ErrorText.tsx'
import { useForm } from '../../../../kit/forms/form-state.ts'
import { FormDialog } from '../../../../kit/forms/FormDialog.tsx'
import { useSubmit } from '../../../../kit/forms/submit.ts'
import { TextField } from '../../../../kit/forms/TextField.tsx'
import { toast } from '../../../../kit/layers/toast.ts'
import { validateName } from '../../../../validation/fields.ts'
import { refreshTeams } from '../team-queries.ts'
import { nameOf } from '../team.ts'
import { type DeletedVaultRow, deletedRows } from './deleted-rows.ts'
import { TrustNotice } from './trust-controls.tsx'

interface DeletedVaultsProps {
  team: TeamView
  view: TeamTrustView
}

export function DeletedVaults({ team, view }: DeletedVaultsProps) {
  // Rows are derived only for the owner and only from a view of version 3. Everybody else gets an
  // empty list and sees nothing.
  const rows = view.mine && view.version === 3 ? deletedRows(view) : []
  // The comparison matters: with a bare `rows.length`, React would print a 0 for an empty list.
  // When the last row goes, the list unmounts together with an open copy dialog.
  return rows.length > 0 && <RestorableVaults team={team} rows={rows} />
}

function RestorableVaults({ team, rows }: { team: TeamView; rows: DeletedVaultRow[] }) {
  const { t } = useTranslation('teamPolicy')
  // The row whose copy is to become a new vault; undefined while the dialog is closed. It holds
  // the row itself, so a refresh of the list does not change what the dialog works on.
  const [copied, setCopied] = useState<DeletedVaultRow>()
  // Shared by all rows, so one running restore disables the buttons of each row, and an error
  // appears once below the list.
  const { submit, isBusy, error } = useSubmit(true, async ({ vaultId, name }: DeletedVaultRow) => {
    // If this throws, neither the message nor the refresh follows, and the row stays.
    await invoke('teams.vaults.restore', { teamId: team.id, vaultId })
    toast({ title: t('restore.restored', { vault: name ?? t('gates.unnamedVault') }), variant: 'success' })
    refreshTeams()
  })
  return (
    <TrustNotice tone="info" title={t('gates.deletedTitle')}>
      <p>{t('restore.body')}</p>
      <ul>
        {rows.map((row) => (
          <DeletedVault
            key={row.vaultId}
            row={row}
            admin={nameOf(team, row.deletedBy)}
            isBusy={isBusy}
            onRestore={() => submit(row)}
            onCopy={() => setCopied(row)}
          />
        ))}
      </ul>
      {error && <ErrorText>{error}</ErrorText>}
      {copied && <NewVaultFromCopy team={team} row={copied} onClose={() => setCopied(undefined)} />}
    </TrustNotice>
  )
}

interface DeletedVaultProps {
  row: DeletedVaultRow
  admin: string
  isBusy: boolean
  onRestore: () => void
  onCopy: () => void
}

/**
 * The two buttons are independent: a row can have both, one or none, depending on `hasRecord` and
 * `hasCopy`.
 */
function DeletedVault({ row, admin, isBusy, onRestore, onCopy }: DeletedVaultProps) {
  const { t } = useTranslation('teamPolicy')
  // The buttons read the same in each row. Pointing them at the row's text tells a screen reader
  // which vault they belong to.
  const textId = useId()
  // The sentence with dates needs both of them. If either is null, the row names only the vault
  // and who deleted it.
  const { at, keptUntil } = row
  const vault = row.name ?? t('gates.unnamedVault')
  return (
    <li className="flex flex-wrap items-center gap-x-3 gap-y-1.5 py-1">
      <span id={textId} className="min-w-40 flex-1 wrap-anywhere text-text">
        {at !== null && keptUntil !== null
          ? t('gates.deletedRow', { vault, admin, at: formatDate(at, DATE), until: formatDate(keptUntil, DATE) })
          : t('restore.signedRow', { vault, admin })}
      </span>
      {row.hasRecord && (
        <Button size="sm" variant="primary" aria-describedby={textId} disabled={isBusy} onClick={onRestore}>
          {t('restore.restore')}
        </Button>
      )}
      {row.hasCopy && (
        <Button size="sm" aria-describedby={textId} disabled={isBusy} onClick={onCopy}>
          {t('restore.asNew')}
        </Button>
      )}
    </li>
  )
}

interface NewVaultFromCopyProps {
  team: TeamView
  row: DeletedVaultRow
  onClose: () => void
}

function NewVaultFromCopy({ team, row, onClose }: NewVaultFromCopyProps) {
  const { t } = useTranslation('teamPolicy')
  // A vault without a known name starts with an empty field, so the person has to enter one.
  const form = useForm({
    values: { name: row.name ?? '' },
    // The result of `validateName` only decides whether there is a problem; the message is this
    // form's own.
    validate: ({ name }) => ({ name: validateName(name) && t('restore.nameRequired') }),
    async submit({ name }) {
      // The form holds the text as typed, so ' Staging ' is sent and announced as 'Staging'.
      const vault = name.trim()
      // `vaultId` is that of the deleted vault and selects the copy; `name` is for the new one.
      await invoke('teams.vaults.restoreFromCopy', { teamId: team.id, vaultId: row.vaultId, name: vault })
      toast({ title: t('restore.restoredNew', { vault }), variant: 'success' })
      refreshTeams()
      // Reached only on success, so the dialog stays open with the typed name if the request
      // fails.
      onClose()
    },
  })
  return (
    <FormDialog
      open
      onOpenChange={onClose}
      title={t('restore.newTitle')}
      description={t('restore.newBody')}
      submitLabel={t('restore.newSubmit')}
      {...form.dialog}
    >
      <TextField label={t('restore.newName')} help="teamAdmin.restoreName" required autoFocus {...form.field('name')} />
    </FormDialog>
  )
}
