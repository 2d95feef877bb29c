/*
 * Collects a folder and a passphrase and turns folder sync on with them. The chosen folder's joins
 * flag selects the mode: joining asks for the passphrase once, while creating asks for it twice
 * and enforces a minimum length. Choosing and turning on are separate requests built by one shared
 * hook, which replaces a failure with a readable text. The dialog closes itself after a successful
 * turn-on.
 */
import { useId, useState } from 'react'
import { useTranslation } from 'react-i18next'
import type { InvokeAnswer } from '#contract/ipc/invoke'
import { isLongSyncPassphrase, MIN_PASSPHRASE } from '#core-model/account/sync-passphrase'
import { invoke } from '../../../bridge.ts'
import { DATE, formatDate } from '../../../format/dates.ts'
import { Button } from '../../../kit/controls/Button.tsx'
import { Notice } from '../../../kit/display/Notice.tsx'
import { useDraft } from '../../../kit/forms/draft.ts'
import { Field } from '../../../kit/forms/Field.tsx'
import { useFormValidation } from '../../../kit/forms/form-validation.ts'
import { FormDialog } from '../../../kit/forms/FormDialog.tsx'
import { useSubmit } from '../../../kit/forms/submit.ts'
import { TextField } from '../../../kit/forms/TextField.tsx'
import { toast } from '../../../kit/layers/toast.ts'
import { textByCode } from '../error-text.ts'

const ERROR_TEXTS = {
  FOLDER_UNAVAILABLE: 'account:folder.unavailable',
  FOLDER_SYNC_WRONG_PASSPHRASE: 'account:folder.wrongPassphrase',
} as const

/**
 * The request's path may be null, so it is replaced here by a plain string; a folder enters the
 * state after that check.
 */
type Folder = Pick<InvokeAnswer<'folderSync.choose'>, 'joins' | 'createdAt'> & { path: string }

export function SetupDialog({ onClose }: { onClose: () => void }) {
  const { t } = useTranslation('account')
  const buttonId = useId()
  const form = useFormValidation()
  const [folder, setFolder] = useState<Folder>()
  const { values, bind, isChanged } = useDraft({ passphrase: '', repeated: '' })
  // Both requests have their own error but the dialog shows one, so this selects the request
  // started last.
  const [lastAct, setLastAct] = useState<'choose' | 'turnOn'>('choose')
  // Before a folder is chosen this is false, so the form starts in create mode with the
  // confirmation field visible.
  const isJoining = folder?.joins === true
  const { passphrase, repeated } = values
  // An entry is a text when the field is wrong and false when it is fine. In create mode "abc"
  // against "abd" gives the mismatch text; when joining, the second field is hidden, so its value
  // must not block the form.
  const errors = {
    folder: !folder && t('folder.needFolder'),
    passphrase: passphraseError(),
    repeated: !isJoining && repeated !== passphrase && t('folder.mismatch'),
  }

  // An empty passphrase is an error in both modes, but its length is checked just for a new
  // folder.
  function passphraseError() {
    if (passphrase === '') return t('folder.required')
    return !isJoining && !isLongSyncPassphrase(passphrase) && t('folder.tooShort', { min: MIN_PASSPHRASE })
  }

  // Both entries call a hook, so this object has to be built on every render, with the calls in
  // the same order.
  const acts = {
    choose: useFolderRequest(async () => {
      const { canceled, path, ...found } = await invoke('folderSync.choose')
      // Cancelling the picker leaves an earlier choice in place.
      if (!canceled && path !== null) setFolder({ path, ...found })
    }),
    turnOn: useFolderRequest(async () => {
      if (!folder) return
      // The passphrase goes out exactly as typed, without trimming. If the call fails, the toast
      // and the closing below are skipped and the draft stays on screen.
      await invoke('folderSync.enable', { path: folder.path, passphrase })
      toast({ title: t('folder.turnedOn'), variant: 'success' })
      onClose()
    }),
  }
  function start(act: keyof typeof acts) {
    // Set along with the submit, so that an old error of the other request gives way to this one's
    // result.
    setLastAct(act)
    acts[act].submit()
  }

  /** Errors show only after the first attempt. */
  const shown = (name: keyof typeof errors) => ({
    ...form.field(name, errors[name]),
    error: form.attempted && errors[name],
  })
  return (
    <FormDialog
      open
      onOpenChange={onClose}
      dirty={folder !== undefined || isChanged}
      title={t('folder.setupTitle')}
      description={t('folder.setupDescription')}
      submitLabel={t(isJoining ? 'folder.turnOnJoin' : 'folder.turnOnCreate')}
      onSubmit={() => form.submit(errors, Object.keys(errors)) && start('turnOn')}
      busy={acts.turnOn.isBusy}
      error={acts[lastAct].error}
    >
      <Field label={t('folder.folder')} htmlFor={buttonId} help="folderSync.folder" required {...shown('folder')}>
        <div className="flex items-center gap-3">
          <Button
            id={buttonId}
            // Otherwise the field's label would be read as the button's name.
            aria-label={t('folder.choose')}
            size="sm"
            autoFocus
            busy={acts.choose.isBusy}
            onClick={() => start('choose')}
          >
            {t('folder.choose')}
          </Button>
          <span className="min-w-0 text-sm wrap-anywhere text-muted">{folder?.path ?? t('folder.chosenNone')}</span>
        </div>
      </Field>
      {folder && (
        <Notice>
          {isJoining
            ? t('folder.joins', { date: folder.createdAt === null ? '' : formatDate(folder.createdAt, DATE) })
            : t('folder.creates')}
        </Notice>
      )}
      <TextField
        label={t('folder.passphrase')}
        help="folderSync.passphrase"
        required
        type="password"
        autoComplete={isJoining ? 'current-password' : 'new-password'}
        {...bind('passphrase')}
        {...shown('passphrase')}
      />
      {!isJoining && (
        <TextField
          label={t('folder.confirm')}
          help="folderSync.confirmPassphrase"
          required
          type="password"
          autoComplete="new-password"
          {...bind('repeated')}
          {...shown('repeated')}
        />
      )}
    </FormDialog>
  )
}

/**
 * This is a hook despite being an arrow constant, so the rules of hooks apply to its callers. It
 * may stand below the component because it is first called on render, after the module has loaded.
 */
const useFolderRequest = (request: () => Promise<unknown>) =>
  useSubmit(true, () =>
    request().catch((error: unknown) => {
      // The new error carries the text for display, and the original stays reachable as its cause.
      throw new Error(textByCode(error, ERROR_TEXTS), { cause: error })
    }),
  )
