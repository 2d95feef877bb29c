/*
 * Renders the private key field of a form: a drop zone with buttons, and below it either a paste
 * box or a line saying that a key was loaded. The reader passed in holds the state. Files and text
 * go to its methods, and the next render brings back the source, the parsed summary, the public
 * key or an error. The drop zone itself remembers just whether files are being dragged over it.
 * Once a source exists, the paste box gives way to the status line until the reader starts over.
 */
import { type DragEvent, useId, useState } from 'react'
import { useTranslation } from 'react-i18next'
import { pathForFile } from '../../../bridge.ts'
import { cn } from '../../../kit/cn.ts'
import { Button } from '../../../kit/controls/Button.tsx'
import { Textarea } from '../../../kit/controls/Textarea.tsx'
import { ErrorText } from '../../../kit/display/ErrorText.tsx'
import { Fact } from '../../../kit/display/Fact.tsx'
import { HelpText } from '../../../kit/display/HelpText.tsx'
import { Notice } from '../../../kit/display/Notice.tsx'
import { SeverityIcon } from '../../../kit/display/SeverityIcon.tsx'
import { type FieldProps, Field } from '../../../kit/forms/Field.tsx'
import type { KeyReader } from './key-reader.ts'

interface KeySourceFieldProps extends Pick<FieldProps, 'error' | 'onBlur' | 'registerField'> {
  reader: KeyReader
}

/** Lets the person choose, drop or paste a key, and shows what was read, but never the key itself. */
export function KeySourceField({ reader, error, registerField }: KeySourceFieldProps) {
  const { t } = useTranslation('keychain')
  const id = useId()
  const { source, fileName, parsed, publicHalf, parseError, isMismatch } = reader
  // Used only when a public key is at hand and there is no mismatch, so a parsed private key with
  // a public part means that both halves agree. A source without that part, such as one still
  // waiting for its passphrase, gives 'import.publicLoaded', and no source at all gives
  // 'import.publicOnly'.
  const publicState = parsed?.publicKey ? 'import.publicMatched' : source ? 'import.publicLoaded' : 'import.publicOnly'
  return (
    <Field
      label={t('import.privateKey')}
      htmlFor={id}
      help="keyImport.privateKey"
      required
      hint={!source && t('import.pasteHint')}
      error={error}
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
            // The reader decides whether the text is a public key line, a private key or too short
            // to count. The box stays empty either way, because its value is fixed at ''.
            reader.takeText(event.clipboardData.getData('text'))
          }}
          onChange={({ target }) => reader.takeText(target.value)}
        />
      )}
      {parseError && <ErrorText small>{parseError}</ErrorText>}
      {parsed && (
        <dl className="grid grid-cols-3 gap-3 rounded-lg border p-3 *:last:col-span-3">
          <Fact label={t('import.summaryType')}>{`${parsed.keyType} ${parsed.bits}`}</Fact>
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

function DropZone({ reader }: { reader: KeyReader }) {
  const { t } = useTranslation('keychain')
  const [isDragging, setDragging] = useState(false)

  function dragOver(event: DragEvent) {
    // Without preventDefault the browser refuses a drop, so dragged text is not accepted here and
    // the highlight stays off.
    if (!event.dataTransfer.types.includes('Files')) return
    event.preventDefault()
    setDragging(true)
  }

  function drop(event: DragEvent) {
    // Keeps the browser from handling the dropped file itself, for example by opening it in place
    // of the page.
    event.preventDefault()
    setDragging(false)
    // Empty paths are filtered out first. The reader takes the rest one after another, so a
    // private key and its public key file can be dropped together.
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
 * The status role makes screen readers announce the text when it appears, without moving the focus
 * away from the control in use.
 */
function Finding({ severity = 'success', children }: { severity?: 'success' | 'info'; children: string }) {
  return (
    <p role="status" className="flex gap-1.5 py-0.5 text-sm wrap-anywhere">
      <SeverityIcon severity={severity} />
      {children}
    </p>
  )
}
