/*
 * Two dialogs for making a command-line token: a form for its name, scopes, folder and lifetime,
 * and one that shows the result. The form keeps its fields in local state, derives from them what
 * is still missing, and passes both that and `create` to `useSubmit`. The answer leaves through
 * `onMade`. The form doesn't close itself afterwards, so the parent has to replace it, here with
 * `MadeTokenDialog`, which hands control back through `onClose`.
 */
import { useId, useState } from 'react'
import { useTranslation } from 'react-i18next'
import { CLI_SCOPES, type CliScope, MAX_TOKEN_NAME } from '#core-model/settings/cli-tokens'
import { invoke } from '../../../../bridge.ts'
import { Button } from '../../../../kit/controls/Button.tsx'
import { Checkbox } from '../../../../kit/controls/Checkbox.tsx'
import { Input } from '../../../../kit/controls/Input.tsx'
import { Select } from '../../../../kit/controls/Select.tsx'
import { copySecret } from '../../../../kit/clipboard.ts'
import { pickPath } from '../../../../kit/file-dialogs.ts'
import { Field } from '../../../../kit/forms/Field.tsx'
import { FormDialog } from '../../../../kit/forms/FormDialog.tsx'
import { useSubmit } from '../../../../kit/forms/submit.ts'
import { TextField } from '../../../../kit/forms/TextField.tsx'
import { DialogFrame } from '../../../../kit/layers/DialogFrame.tsx'
import { codeClass } from '../../../../kit/styles.ts'
import { LIFETIMES, SCOPE_KEYS } from './scopes.ts'

interface NewTokenDialogProps {
  defaultFolder: string
  onClose: () => void
  /**
   * Gets the name from the answer, not the text as typed.
   */
  onMade: (token: string, name: string) => void
}

export function NewTokenDialog({ defaultFolder, onClose, onMade }: NewTokenDialogProps) {
  const { t } = useTranslation('settings')
  const [name, setName] = useState('')
  const [scopes, setScopes] = useState<readonly CliScope[]>(['hosts'])
  // Typed by the values in `LIFETIMES`, so the lookup in `create` finds an entry and its `!`
  // holds. The default '30d' is sent as 30 * 24 * 3,600,000 = 2,592,000,000 ms.
  const [lifetime, setLifetime] = useState<(typeof LIFETIMES)[number]['value']>('30d')
  // Undefined means untouched, and the field then follows `defaultFolder`. An emptied field is ''
  // and stays empty, because `??` doesn't replace it.
  const [typedFolder, setFolder] = useState<string>()
  // Holds back the message about missing input until the first try. From then on the message
  // follows the fields as they change.
  const [isTried, setTried] = useState(false)
  const [folderId, expiryId] = [useId(), useId()]
  // The folder matters only with this scope. Unticking it hides the field and leaves the folder
  // out of the request, but the typed text stays for when it is ticked again.
  const copiesFiles = scopes.includes('sftp')
  // The default may arrive only after the dialog has opened.
  const folder = (typedFolder ?? defaultFolder).trim()
  const needed = missing()
  const { submit, isBusy, error } = useSubmit(!needed, create)

  // Returns the first thing that is missing, the name before the scopes. `every` is true for an
  // empty list, so no scope at all and 'read-only' alone are both refused, while 'hosts' with
  // 'read-only' passes.
  function missing() {
    if (name.trim() === '') return t('cli.nameNeeded')
    return scopes.every((scope) => scope === 'read-only') ? t('cli.scopeNeeded') : undefined
  }

  // Spreading false or '' adds no property, so `folder` is absent from the request unless files
  // are copied and a folder is given. If the request fails, `onMade` isn't reached.
  async function create() {
    const { token, view } = await invoke('cli.tokens.create', {
      name: name.trim(),
      scopes: [...scopes],
      ttlMs: LIFETIMES.find(({ value }) => value === lifetime)!.ms,
      ...(copiesFiles && folder && { folder }),
    })
    onMade(token, view.name)
  }

  async function chooseFolder() {
    // Starts in the folder now in the field, or in the downloads if it is blank. Cancelling leaves
    // the field as it was.
    const start = folder ? { defaultPath: folder } : { startIn: 'downloads' as const }
    const path = await pickPath({ title: t('cli.folder'), directory: true, ...start })
    if (path) setFolder(path)
  }

  return (
    <FormDialog
      open
      title={t('cli.newTitle')}
      description={t('cli.newBody')}
      submitLabel={t('cli.create')}
      busy={isBusy}
      error={(isTried && needed) || error || null}
      dirty={name.trim() !== ''}
      onSubmit={() => {
        // Set on each try, so that a click with something missing brings up the text from
        // `missing`.
        setTried(true)
        submit()
      }}
      onOpenChange={onClose}
    >
      <TextField
        label={t('cli.name')}
        help="settings.cli.tokenName"
        required
        autoFocus
        maxLength={MAX_TOKEN_NAME}
        value={name}
        onValueChange={setName}
      />
      <fieldset className="flex flex-col gap-2">
        <legend className="mb-2 text-sm font-medium">{t('cli.scopesLegend')}</legend>
        {CLI_SCOPES.map((scope) => (
          <Checkbox
            key={scope}
            label={t(SCOPE_KEYS[scope])}
            help={`settings.${SCOPE_KEYS[scope]}`}
            checked={scopes.includes(scope)}
            onCheckedChange={(isTicked) =>
              setScopes(isTicked ? [...scopes, scope] : scopes.filter((one) => one !== scope))
            }
          />
        ))}
      </fieldset>
      {copiesFiles && (
        <Field htmlFor={folderId} label={t('cli.folder')} help="settings.cli.folder" hint={t('cli.folderHint')}>
          <div className="flex gap-2">
            <Input
              id={folderId}
              value={typedFolder ?? defaultFolder}
              spellCheck={false}
              onChange={({ target }) => setFolder(target.value)}
            />
            <Button onClick={() => void chooseFolder()}>{t('cli.folderChoose')}</Button>
          </div>
        </Field>
      )}
      <Field htmlFor={expiryId} label={t('cli.expiry')} help="settings.cli.expiry">
        <Select
          id={expiryId}
          value={lifetime}
          onValueChange={setLifetime}
          options={LIFETIMES.map(({ value }) => ({ value, label: t(`cli.lifetime.${value}`) }))}
        />
      </Field>
    </FormDialog>
  )
}

/** The token is shown only once, so only "Done" closes this. */
export function MadeTokenDialog({ token, name, onClose }: { token: string; name: string; onClose: () => void }) {
  const { t } = useTranslation('settings')
  return (
    <DialogFrame
      dismissible={false}
      onDismiss={onClose}
      title={t('cli.madeTitle', { name })}
      description={t('cli.madeBody')}
      footer={
        <>
          <Button onClick={() => void copySecret(token, t('cli.copied'))}>{t('cli.copy')}</Button>
          <Button variant="primary" onClick={onClose}>
            {t('cli.done')}
          </Button>
        </>
      }
    >
      <p className={`${codeClass} break-all select-all`}>{token}</p>
    </DialogFrame>
  )
}
