/*
 * Lists the account's passkeys and lets a person add, rename or remove them. The section holds a
 * single dialog state that says which dialog is open and for which passkey. A dialog that succeeds
 * reports back, and the section then closes it, marks the cached list as stale and shows a toast
 * unless it was a rename. Adding and removing ask for proof of identity again, while renaming does
 * not. The list itself is never edited locally, so what is shown comes from the query.
 */
import { useQuery, useQueryClient } from '@tanstack/react-query'
import { useState } from 'react'
import { useTranslation } from 'react-i18next'
import type { PasskeyView } from '#contract/api/sign-in'
import { isVelmarchError } from '#core-model/errors'
import { invoke } from '../../../bridge.ts'
import { DATE, DATE_AND_TIME, formatDate } from '../../../format/dates.ts'
import { Button } from '../../../kit/controls/Button.tsx'
import { Badge } from '../../../kit/display/Badge.tsx'
import { EmptyState } from '../../../kit/display/EmptyState.tsx'
import { GlyphTile } from '../../../kit/display/GlyphTile.tsx'
import { LoadFailure } from '../../../kit/display/LoadFailure.tsx'
import { useForm } from '../../../kit/forms/form-state.ts'
import { FormDialog } from '../../../kit/forms/FormDialog.tsx'
import { Group } from '../../../kit/forms/Group.tsx'
import { RowText } from '../../../kit/forms/RowText.tsx'
import { type TextFieldProps, TextField } from '../../../kit/forms/TextField.tsx'
import { KeychainIcon } from '../../../kit/icons.tsx'
import { toast } from '../../../kit/layers/toast.ts'
import { ListSkeleton } from '../../../kit/screens/ListSkeleton.tsx'
import { rowClass } from '../../../kit/styles.ts'
import { ignoreFailure } from '../../../state/subscriptions.ts'
import { errorText } from '../../../validation/error-text.ts'
import { errorIf, isBlank } from '../../../validation/fields.ts'
import { WaitingDialog } from '../browser/dialogs.tsx'
import { reauthentication } from './reauth.tsx'

const PASSKEYS_KEY = ['account', 'passkeys']

/**
 * Renaming and removing can't be opened without a passkey, and the type lets the code below read
 * it once `kind` is known.
 */
type OpenDialog = { kind: 'add' } | { kind: 'rename' | 'remove'; passkey: PasskeyView }

export function PasskeysSection({ twoFactor }: { twoFactor: boolean }) {
  const { t } = useTranslation('account')
  const client = useQueryClient()
  const [dialog, setDialog] = useState<OpenDialog>()
  // Fetched again on every mount, even if the cached list still counts as fresh.
  const passkeys = useQuery({
    queryKey: PASSKEYS_KEY,
    queryFn: () => invoke('account.passkeys.list'),
    refetchOnMount: 'always',
  })
  // False while loading and after a failed load, so "no passkeys" is claimed only for a list that
  // has arrived empty. In those other states the add button appears in its own row.
  const isEmpty = passkeys.data?.length === 0
  const close = () => setDialog(undefined)

  // The common end of all three dialogs. Without a title it shows no toast, as after a rename,
  // where the list itself shows the new name.
  function finish(title?: string) {
    close()
    void client.invalidateQueries({ queryKey: PASSKEYS_KEY })
    if (title) toast({ title, variant: 'success' })
  }

  // Placed either in the empty state or in the last row, never in both.
  const addButton = (
    <Button size="sm" onClick={() => setDialog({ kind: 'add' })}>
      {t('passkeys.add')}
    </Button>
  )
  // The load failure appears only if there is no list yet. When a later refetch fails, the
  // passkeys already fetched stay on screen.
  return (
    <Group title={t('passkeys.section')} description={t('passkeys.sectionHint')}>
      {passkeys.isPending && <ListSkeleton rowHeight={52} className="h-13" />}
      {passkeys.isLoadingError && <LoadFailure error={passkeys.error} onRetry={passkeys.refetch} />}
      {isEmpty && <EmptyState title={t('passkeys.emptyTitle')} description={t('passkeys.empty')} action={addButton} />}
      {passkeys.data?.map((passkey) => (
        <PasskeyRow key={passkey.id} passkey={passkey} onAction={(kind) => setDialog({ kind, passkey })} />
      ))}
      {!isEmpty && <div className={rowClass}>{addButton}</div>}
      {dialog?.kind === 'add' && (
        <AddPasskeyDialog
          twoFactor={twoFactor}
          onClose={close}
          onAdded={({ name }) => finish(t('passkeys.added', { name }))}
        />
      )}
      {dialog?.kind === 'rename' && (
        <RenamePasskeyDialog passkey={dialog.passkey} onClose={close} onRenamed={() => finish()} />
      )}
      {dialog?.kind === 'remove' && (
        <RemovePasskeyDialog
          passkey={dialog.passkey}
          twoFactor={twoFactor}
          onClose={close}
          onRemoved={() => finish(t('passkeys.removed'))}
        />
      )}
    </Group>
  )
}

/**
 * Reports the chosen action without carrying it out; the section adds the passkey and opens the
 * matching dialog. A null `lastUsedAt` means never used and must not reach the date formatter.
 */
function PasskeyRow(props: { passkey: PasskeyView; onAction: (action: 'rename' | 'remove') => void }) {
  const { t } = useTranslation('account')
  const { name, synced, createdAt, lastUsedAt } = props.passkey
  const facts = [
    t('passkeys.created', { date: formatDate(createdAt, DATE) }),
    lastUsedAt === null
      ? t('passkeys.neverUsed')
      : t('passkeys.lastUsed', { time: formatDate(lastUsedAt, DATE_AND_TIME) }),
  ]
  return (
    <div className={rowClass}>
      <GlyphTile glyph={<KeychainIcon />} />
      <RowText
        label={
          <span className="flex flex-wrap items-center gap-2 wrap-anywhere">
            {name}
            {synced && <Badge>{t('passkeys.synced')}</Badge>}
          </span>
        }
        description={facts.join(' · ')}
      />
      <div className="flex gap-1.5">
        <Button size="sm" aria-label={t('passkeys.renameNamed', { name })} onClick={() => props.onAction('rename')}>
          {t('passkeys.rename')}
        </Button>
        <Button
          size="sm"
          variant="caution"
          aria-label={t('passkeys.removeNamed', { name })}
          onClick={() => props.onAction('remove')}
        >
          {t('passkeys.remove')}
        </Button>
      </div>
    </div>
  )
}

/** Long enough to fetch a phone or a security key. */
const WAIT_MS = 300_000

interface AddPasskeyDialogProps {
  twoFactor: boolean
  onClose: () => void
  onAdded: (passkey: PasskeyView) => void
}

/**
 * Switches between the form and a waiting dialog without being unmounted itself, so the form's
 * state survives while the passkey is being made.
 */
function AddPasskeyDialog({ twoFactor, onClose, onAdded }: AddPasskeyDialogProps) {
  const { t } = useTranslation('account')
  const reauth = reauthentication(twoFactor)
  const form = useForm({
    values: { name: '', ...reauth.values },
    secrets: reauth.secrets,
    // The reauthentication part brings its own values and checks, which are merged with the name.
    // Its field names must therefore not clash with "name".
    validate: (values) => ({ name: nameError(values.name), ...reauth.validate(values) }),
    async submit(values) {
      // The name is trimmed here because validation tests the trimmed text but leaves the typed
      // value as it is.
      const input = { name: values.name.trim(), ...reauth.proofOf(values), timeoutMs: WAIT_MS }
      try {
        onAdded(await invoke('account.passkeys.add', input))
      } catch (failure) {
        // Cancelling is not an error to show: it is swallowed, the submission ends normally
        // without `onAdded`, and the form comes back. Other failures go through `explain`, which
        // turns them into what the form should show.
        if (!isVelmarchError(failure, 'PASSKEY_CANCELLED')) throw reauth.explain(failure)
      }
    },
  })

  // Cancelling only sends a request. The waiting dialog goes when the pending add settles and the
  // form is no longer busy, so a failure of the cancel request itself can be ignored.
  if (form.isBusy)
    return (
      <WaitingDialog
        kind="passkeys"
        url={undefined}
        onCancel={() => ignoreFailure(invoke('account.passkeys.cancelAdd'))}
      />
    )
  return (
    <FormDialog
      open
      title={t('passkeys.addTitle')}
      description={t('passkeys.addDescription')}
      submitLabel={t('passkeys.continue')}
      onOpenChange={onClose}
      {...form.dialog}
    >
      <NameField placeholder={t('passkeys.namePlaceholder')} {...form.field('name')} />
      <p className="text-muted">{t('passkeys.reauthHint')}</p>
      {reauth.fields(form.field)}
    </FormDialog>
  )
}

interface RenamePasskeyDialogProps {
  passkey: PasskeyView
  onClose: () => void
  onRenamed: () => void
}

function RenamePasskeyDialog({ passkey, onClose, onRenamed }: RenamePasskeyDialogProps) {
  const { t } = useTranslation('account')
  const form = useForm({
    values: { name: passkey.name },
    validate: ({ name }) => ({ name: nameError(name) }),
    // The parent is told only after the rename has succeeded. A rejection goes to the form
    // instead, and the dialog stays open.
    submit: ({ name }) => invoke('account.passkeys.rename', { id: passkey.id, name: name.trim() }).then(onRenamed),
  })
  return (
    <FormDialog
      open
      title={t('passkeys.renameTitle')}
      submitLabel={t('passkeys.renameSubmit')}
      onOpenChange={onClose}
      {...form.dialog}
    >
      <NameField {...form.field('name')} />
    </FormDialog>
  )
}

/**
 * Counted after trimming, in UTF-16 units, so an emoji may count as two or more. A name of 64
 * passes and one of 65 fails.
 */
const MAX_LENGTH = 64

/**
 * The caller's props are spread last, so they can override the help, the focus and anything else
 * set here.
 */
function NameField(props: Omit<TextFieldProps, 'label'>) {
  const { t } = useTranslation('account')
  return <TextField label={t('passkeys.name')} help="account.passkeyName" autoFocus {...props} />
}

/**
 * A blank name and one that is too long give the same message.
 */
const nameError = (name: string): string | undefined =>
  errorText(errorIf(isBlank(name) || name.trim().length > MAX_LENGTH, 'forms:errors.passkeyNameRequired'))

interface RemovePasskeyDialogProps {
  passkey: PasskeyView
  twoFactor: boolean
  onClose: () => void
  onRemoved: () => void
}

function RemovePasskeyDialog({ passkey, twoFactor, onClose, onRemoved }: RemovePasskeyDialogProps) {
  const { t } = useTranslation('account')
  const reauth = reauthentication(twoFactor)
  // The reauthentication object supplies the form's values and checks, since this dialog has no
  // fields of its own.
  const form = useForm({
    ...reauth,
    async submit(values) {
      try {
        await invoke('account.passkeys.remove', { id: passkey.id, ...reauth.proofOf(values) })
      } catch (failure) {
        // Rethrown so that the form sees a failure and the dialog stays open with the explained
        // error.
        throw reauth.explain(failure)
      }
      // Stands outside the `try`, so an error thrown by the parent's callback isn't explained as a
      // failed proof of identity.
      onRemoved()
    },
  })
  return (
    <FormDialog
      open
      title={t('passkeys.removeTitle', { name: passkey.name })}
      description={t('passkeys.removeDescription')}
      submitLabel={t('passkeys.remove')}
      submitVariant="danger"
      onOpenChange={onClose}
      {...form.dialog}
    >
      <p className="text-muted">{t('passkeys.reauthHint')}</p>
      {reauth.fields(form.field)}
    </FormDialog>
  )
}
