/*
 * Leads the person through an import in three steps: enter a source, check the preview, see the
 * report. One step value decides what is rendered, and it carries the data that only that step
 * needs. Requests to the main process go through advance, which moves to the next step on success
 * and otherwise stays and keeps the error to show. The commit sends the preview's id and the
 * choices, not the content, so it needs a preview first.
 */
import { useState } from 'react'
import { useTranslation } from 'react-i18next'
import type { ImportPreviewView } from '#contract/ipc/views/data'
import { messageOf } from '#core-model/errors'
import type { ImportChoices, ImportReport } from '#core-model/records/import-records'
import { invoke } from '../../../../bridge.ts'
import { Button } from '../../../../kit/controls/Button.tsx'
import { ErrorText } from '../../../../kit/display/ErrorText.tsx'
import { useDraft } from '../../../../kit/forms/draft.ts'
import { Group } from '../../../../kit/forms/Group.tsx'
import { SuccessIcon } from '../../../../kit/icons.tsx'
import { useScreenIntent } from '../../../../state/intents.ts'
import { useCloseOnLock } from '../../../../state/lock.ts'
import { Warnings } from '../../rows/Warnings.tsx'
import { PreviewStep } from './PreviewStep.tsx'
import { IMPORT_KINDS, NOTHING_ENTERED, type Source, createdCount, previewRequest, sourceProblem } from './source.ts'
import { SourceFields } from './SourceFields.tsx'

type Step =
  | { name: 'source' }
  | { name: 'preview'; preview: ImportPreviewView; allowFiles: string[] }
  | { name: 'done'; report: ImportReport }

export function ImportSection() {
  const { t } = useTranslation('settings')
  const { values: source, change } = useDraft<Source>({ kind: 'ssh_config', mode: 'file', ...NOTHING_ENTERED })
  const [step, setStep] = useState<Step>({ name: 'source' })
  // Kept here and not in PreviewStep, which is mounted anew for each preview id: the chosen vault
  // outlives a second preview.
  const [targetVaultId, setTargetVaultId] = useState<string>()
  const [busy, setBusy] = useState(false)
  const [error, setError] = useState<string>()

  // What was entered in the source stays; only the step and the error are reset.
  function backToSource() {
    setError(undefined)
    setStep({ name: 'source' })
  }
  // The main process drops its previews when the application locks.
  useCloseOnLock(() => step.name === 'preview' && backToSource())
  useScreenIntent('importExport', ({ kind }) => {
    // A kind that is not in IMPORT_KINDS leaves the selected one alone.
    const wanted = IMPORT_KINDS.find(({ value }) => value === kind)
    if (wanted) change({ kind: wanted.value })
  })

  /** After an error, the step stays and shows the message. */
  function advance(request: () => Promise<Step>) {
    setError(undefined)
    setBusy(true)
    // Both handlers are given to one "then", so exactly one of them runs for the request;
    // "finally" ends the busy state either way.
    request()
      .then(setStep, (failure: unknown) => setError(messageOf(failure)))
      .finally(() => setBusy(false))
  }

  function runPreview(allowFiles: string[]) {
    // A file mode without a path, or a paste without text, ends here with a translated message and
    // sends no request.
    const problem = sourceProblem(source)
    if (problem) return setError(t(problem))
    const request = previewRequest(source, allowFiles)
    // The step remembers the allowed files, because the next request must repeat them: after
    // /etc/a, allowing /etc/b asks for both.
    advance(async () => ({ name: 'preview', preview: await invoke('import.preview', request), allowFiles }))
  }

  const commit = (previewId: string, choices: ImportChoices) =>
    advance(async () => ({ name: 'done', report: await invoke('import.commit', { previewId, choices }) }))

  const failure = error && <ErrorText>{error}</ErrorText>
  return (
    <Group title={t('importExport.importTitle')}>
      <div className="flex flex-col gap-4 p-3">
        {step.name === 'source' && (
          <>
            <SourceFields source={source} onChange={change} />
            {failure}
            <Button variant="primary" className="self-start" busy={busy} onClick={() => runPreview([])}>
              {t('importExport.preview')}
            </Button>
          </>
        )}
        {step.name === 'preview' && (
          <PreviewStep
            key={step.preview.previewId}
            preview={step.preview}
            targetVaultId={targetVaultId}
            busy={busy}
            failure={failure}
            onTargetVault={setTargetVaultId}
            onAllow={(files) => runPreview([...new Set([...step.allowFiles, ...files])])}
            onCommit={(choices) => commit(step.preview.previewId, choices)}
            onCancel={backToSource}
          />
        )}
        {step.name === 'done' && (
          <DoneStep
            report={step.report}
            onAgain={() => {
              // NOTHING_ENTERED has no kind or mode, so the next import starts with the same ones.
              change(NOTHING_ENTERED)
              backToSource()
            }}
          />
        )}
      </div>
    </Group>
  )
}

/**
 * Created records of all kinds are added up to one number: 3 hosts and 1 group show as 4. The
 * button takes the focus, as the one that was pressed is gone with the preview.
 */
function DoneStep({ report, onAgain }: { report: ImportReport; onAgain: () => void }) {
  const { t } = useTranslation('settings')
  const { updated, skipped, warnings } = report
  return (
    <>
      <p role="status" className="flex items-center gap-2 font-medium">
        <SuccessIcon className="text-success" />
        {t('importExport.report', { created: createdCount(report), updated, skipped })}
      </p>
      <Warnings label={t('importExport.warnings')} warnings={warnings} />
      <Button autoFocus className="self-start" onClick={onAgain}>
        {t('importExport.newImport')}
      </Button>
    </>
  )
}
