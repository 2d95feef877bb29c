/*
 * Asks which application should open a file, and whether to remember it for the file's extension.
 * The app field starts from the saved settings and can be typed into or filled by a file picker.
 * Submitting passes the trimmed path and the checkbox value to onOpen; closing is left to the
 * caller.
 */
import { useId, useState } from 'react'
import { useTranslation } from 'react-i18next'
import { appForExtension, extensionOf } from '#core-model/files/edit-in-place'
import { shownName } from '../../../format/file-name.ts'
import { Button } from '../../../kit/controls/Button.tsx'
import { Checkbox } from '../../../kit/controls/Checkbox.tsx'
import { Input } from '../../../kit/controls/Input.tsx'
import { pickPath } from '../../../kit/file-dialogs.ts'
import { Field } from '../../../kit/forms/Field.tsx'
import { FormDialog } from '../../../kit/forms/FormDialog.tsx'
import { currentSettings } from '../../../state/settings.ts'
import { basename } from '../../../workspace/files/paths.ts'

interface OpenWithDialogProps {
  path: string
  onOpen: (choice: { app: string; remember: boolean }) => void
  onClose: () => void
}

export function OpenWithDialog({ path, onOpen, onClose }: OpenWithDialogProps) {
  const { t } = useTranslation('sftp')
  const id = useId()
  const ext = extensionOf(path)
  // The function form reads the settings only on the first render, so later changes to them do not
  // overwrite what was typed.
  const [app, setApp] = useState(() => appForExtension(currentSettings()['sftp.openWith'], ext) ?? '')
  // Without an extension there is nothing to remember the app for: the checkbox is hidden and the
  // value stays false.
  const [remember, setRemember] = useState(ext !== '')
  // An empty result from the picker leaves the current text as it is.
  const browse = () => pickPath({ title: t('openWith.chooseApp') }).then((chosen) => chosen && setApp(chosen))
  return (
    <FormDialog
      open
      title={t('openWith.title', { name: shownName(basename(path)) })}
      submitLabel={t('openWith.open')}
      submitDisabled={app.trim() === ''}
      onSubmit={() => onOpen({ app: app.trim(), remember })}
      onOpenChange={onClose}
    >
      <Field label={t('openWith.app')} htmlFor={id} help="sftp.openWithApp">
        <div className="flex gap-2">
          <Input
            autoFocus
            id={id}
            placeholder="/usr/bin/code"
            value={app}
            onChange={({ target }) => setApp(target.value)}
          />
          <Button onClick={() => void browse()}>{t('openWith.browse')}</Button>
        </div>
      </Field>
      {ext !== '' && (
        <Checkbox
          label={t('openWith.remember', { ext: shownName(ext) })}
          help="sftp.openWithRemember"
          checked={remember}
          onCheckedChange={setRemember}
        />
      )}
    </FormDialog>
  )
}
