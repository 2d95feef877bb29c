/*
 * Imports a private key that was chosen, dropped or pasted, with its public half if there is one.
 * The key reader holds the key source, the passphrase and what was parsed, while the form holds
 * only the label. Validation joins both, and submitting sends the reader's source with the label
 * to the main process. A refused import goes back to the reader, so the person can correct the
 * input in the same editor.
 */
import { type DragEvent, useId, useState } from 'react'
import { useTranslation } from 'react-i18next'
import { invoke, pathForFile } from '../../../bridge.ts'
import { cn } from '../../../kit/cn.ts'
import { Button } from '../../../kit/controls/Button.tsx'
import { Textarea } from '../../../kit/controls/Textarea.tsx'
import { ErrorText } from '../../../kit/display/ErrorText.tsx'
import { Fact } from '../../../kit/display/Fact.tsx'
import { HelpText } from '../../../kit/display/HelpText.tsx'
import { Notice } from '../../../kit/display/Notice.tsx'
import { SeverityIcon } from '../../../kit/display/SeverityIcon.tsx'
import { type FieldProps, Field } from '../../../kit/forms/Field.tsx'
import { useForm } from '../../../kit/forms/form-state.ts'
import { TextField } from '../../../kit/forms/TextField.tsx'
import { toast } from '../../../kit/layers/toast.ts'
import { keyTypeLabel } from '../../../keys/key-facts.ts'
import { useCloseOnLock } from '../../../state/lock.ts'
import { errorText } from '../../../validation/error-text.ts'
import { validateKeyImport } from '../../../validation/forms.ts'
import type { EditorProps } from '../dialog-props.ts'
import { type KeyReader, useKeyReader } from './key-reader.ts'
import { type EditorStep, SteppedEditor } from './SteppedEditor.tsx'

export function KeyImportEditor({ vaultId, vaultField, onSaved, onClose }: EditorProps) {
  const { t } = useTranslation('keychain')
  const reader = useKeyReader()
  const { source, parsed, publicHalf, passphrase, parseError, fileName = '' } = reader
  // On a lock, a source that carries the key data itself is dropped together with everything else
  // in the reader. Any other source may stay, and only a typed passphrase is cleared.
  useCloseOnLock(() => {
    if (source && 'data' in source) reader.startOver()
    else if (passphrase) reader.typePassphrase('')
  })

  const form = useForm({
    // Until a label is typed, it is the name of the file.
    values: { label: undefined as string | undefined },
    // The key gets one error at a time: first that it is missing, then that it cannot be read,
    // then that the public half does not match. For the passphrase, an error from
    // validateKeyImport comes before the report that it is wrong.
    validate(values) {
      const faults = validateKeyImport({
        label: values.label ?? fileName,
        hasKeyData: source !== undefined,
        encrypted: reader.isEncrypted,
        passphrase,
      })
      return {
        key: faults.key
          ? errorText('forms:errors.keyRequired')
          : (parseError ?? (reader.isMismatch && t('import.mismatch'))),
        passphrase: errorText(faults.passphrase) ?? (reader.isPassphraseWrong && t('import.wrongPassphrase')),
        label: errorText(faults.label),
      }
    },
    // A blank label or passphrase is sent as undefined, not as an empty string. The label is the
    // shown one, so an untouched field sends the file name.
    async submit() {
      const request = {
        ...source,
        passphrase: passphrase || undefined,
        label: label.trim() || undefined,
        publicKey: publicHalf?.line,
        vaultId,
      }
      // takeRefusal handles the rejection and may turn it into a result without a key.
      const key = await invoke('keys.import', request).catch(reader.takeRefusal)
      // With anything but a key the editor stays open and saves nothing. Only past this check is
      // there an id for onSaved.
      if (key?.type !== 'key') return
      toast({ title: t('import.success', { label: key.label }), variant: 'success' })
      onSaved(key.id)
      onClose()
    },
    hasMore: Boolean(source || publicHalf || passphrase),
  })
  // Only undefined falls back to the file name. Someone who clears the field gets an empty label,
  // and the file name does not return while they type. If the label stays empty, the review shows
  // the comment of the key.
  const label = form.values.label ?? fileName

  // The passphrase field appears only once the reader finds the key encrypted. Its value lives in
  // the reader, so it takes its error and blur handling from the form but not its value.
  function drawKey() {
    const passphraseField = form.check('passphrase')
    return (
      <>
        {/* An unreadable key, or one that does not match its public key, is reported at once and inside the field. */}
        <KeySourceField reader={reader} {...form.check('key')} />
        {reader.isEncrypted && (
          <TextField
            label={t('import.passphrase')}
            help="keyImport.passphrase"
            hint={t('import.needsPassphrase')}
            required
            type="password"
            value={passphrase}
            onValueChange={reader.typePassphrase}
            {...passphraseField}
            onBlur={() => {
              // This handler replaces the one from the spread above it, so it has to call that one
              // itself. The passphrase is tried when the person leaves the field, not on each
              // keystroke.
              passphraseField.onBlur()
              reader.tryPassphrase()
            }}
          />
        )}
      </>
    )
  }

  // The key step covers both the key and its passphrase, so their errors belong to the same step.
  const steps: EditorStep[] = [
    {
      id: 'key',
      section: t('import.sectionKey'),
      title: t('import.stepKeyTitle'),
      hint: t('import.stepKeyHint'),
      fields: ['key', 'passphrase'],
      render: drawKey,
    },
    {
      id: 'name',
      section: t('import.sectionName'),
      title: t('import.stepNameTitle'),
      hint: t('import.stepNameHint'),
      fields: ['label'],
      // The value must follow the spread: the form holds undefined until something is typed, and
      // this shows the file name in its place.
      render: () => (
        <>
          <TextField label={t('import.label')} help="keyImport.label" {...form.field('label')} value={label} />
          {vaultField}
        </>
      ),
    },
  ]
  // A separate public half is shown by its name. If the private key brought its own public key,
  // the general loaded text is used with an empty name and trimmed; with neither, the review value
  // is empty.
  const publicName = publicHalf?.name ?? (parsed?.publicKey ? t('import.publicLoaded', { name: '' }).trim() : '')
  return (
    <SteppedEditor
      title={t('import.title')}
      intro={t('import.intro')}
      steps={steps}
      form={form}
      review={[
        { key: 'type', label: t('import.reviewType'), value: parsed ? keyTypeLabel(parsed) : '' },
        {
          key: 'fingerprint',
          label: t('import.reviewFingerprint'),
          value: parsed?.fingerprintSha256 ?? '',
          stacked: true,
        },
        { key: 'public', label: t('import.reviewPublic'), value: publicName },
        { key: 'label', label: t('import.reviewLabel'), value: label.trim() || (parsed?.comment ?? '') },
      ]}
      submitLabel={t('import.submit')}
      onClose={onClose}
    />
  )
}

interface KeySourceFieldProps extends Pick<FieldProps, 'error' | 'onBlur' | 'registerField'> {
  reader: KeyReader
}

/** Lets the person choose, drop or paste a key, and shows what was read, but never the key itself. */
function KeySourceField({ reader, error, registerField }: KeySourceFieldProps) {
  const { t } = useTranslation('keychain')
  const id = useId()
  const { source, fileName, parsed, publicHalf, parseError, isMismatch } = reader
  // Matched needs a public key in the parsed private key to compare with. A source without one
  // only says that the public half was loaded, and no source at all says that the private key is
  // still needed. On a mismatch this text gives way to the warning.
  const publicState = parsed?.publicKey ? 'import.publicMatched' : source ? 'import.publicLoaded' : 'import.publicOnly'
  return (
    <Field
      label={t('import.privateKey')}
      htmlFor={id}
      help="keyImport.privateKey"
      required
      hint={!source && t('import.pasteHint')}
      error={!source && error}
      registerField={registerField}
    >
      <DropZone reader={reader} />
      {source ? (
        <Finding>{t('import.privateLoaded', { from: fileName ? `: ${fileName}` : '' })}</Finding>
      ) : (
        <Textarea
          id={id}
          aria-label={t('import.paste')}
          placeholder={t('import.paste')}
          autoComplete="off"
          rows={2}
          className="min-h-0 resize-none"
          value=""
          onPaste={(event) => {
            // Not pasted into the field, because its undo history would contain the key.
            event.preventDefault()
            // The textarea's value is fixed to an empty string, so text that is typed or dropped
            // into it also goes to the reader and does not stay in the field.
            reader.takeText(event.clipboardData.getData('text'))
          }}
          onChange={({ target }) => reader.takeText(target.value)}
        />
      )}
      {parseError && <ErrorText small>{parseError}</ErrorText>}
      {parsed && (
        <dl className="grid grid-cols-3 gap-3 rounded-lg border p-3 *:last:col-span-3">
          <Fact label={t('import.summaryType')}>{keyTypeLabel(parsed)}</Fact>
          <Fact label={t('import.summaryComment')}>{parsed.comment || t('import.noComment')}</Fact>
          <Fact label={t('import.summaryEncrypted')}>{t(parsed.encrypted ? 'import.yes' : 'import.no')}</Fact>
          <Fact label={t('import.summaryFingerprint')}>
            <span className="font-mono text-sm">{parsed.fingerprintSha256}</span>
          </Fact>
        </dl>
      )}
      {publicHalf && !isMismatch && (
        <Finding severity={source ? 'success' : 'info'}>{t(publicState, { name: publicHalf.name })}</Finding>
      )}
      {isMismatch && (
        <Notice tone="warning" title={t('import.mismatchTitle')}>
          {t('import.mismatch')}
        </Notice>
      )}
    </Field>
  )
}

/**
 * Takes dropped files and offers the file chooser. The button to start over appears as soon as the
 * reader holds a source or a public half.
 */
function DropZone({ reader }: { reader: KeyReader }) {
  const { t } = useTranslation('keychain')
  const [isDragging, setDragging] = useState(false)

  function dragOver(event: DragEvent) {
    // Dragged text is ignored here, so the zone lights up only for files. Cancelling the default
    // action is what allows a drop on this element.
    if (!event.dataTransfer.types.includes('Files')) return
    event.preventDefault()
    setDragging(true)
  }

  function drop(event: DragEvent) {
    // Without this the browser would handle the dropped file itself, for example by opening it.
    event.preventDefault()
    // A drop ends the drag without a dragleave event, so the highlight has to be cleared here as
    // well.
    setDragging(false)
    // The reader gets paths, not file contents. Files for which no path is found are left out.
    void reader.takeFiles([...event.dataTransfer.files].map(pathForFile).filter(Boolean))
  }

  return (
    <div
      className={cn(
        'flex flex-col items-center gap-2 rounded-lg border border-dashed p-4',
        isDragging ? 'border-primary bg-primary-surface' : 'border-control',
      )}
      onDragOver={dragOver}
      onDragLeave={() => setDragging(false)}
      onDrop={drop}
    >
      <div className="flex gap-2">
        <Button autoFocus onClick={() => void reader.chooseFiles()}>
          {t('import.chooseFiles')}
        </Button>
        {(reader.source || reader.publicHalf) && (
          <Button variant="text" onClick={() => reader.startOver()}>
            {t('import.startOver')}
          </Button>
        )}
      </div>
      <HelpText>{t(isDragging ? 'import.dropActive' : 'import.dropHint')}</HelpText>
    </div>
  )
}

/**
 * The status role lets screen readers announce the result when it appears, without moving the
 * focus.
 */
function Finding({ severity = 'success', children }: { severity?: 'success' | 'info'; children: string }) {
  return (
    <p role="status" className="flex gap-1.5 py-0.5 text-sm wrap-anywhere">
      <SeverityIcon severity={severity} />
      {children}
    </p>
  )
}
