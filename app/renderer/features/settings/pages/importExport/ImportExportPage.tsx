/*
 * Page that imports records from other programs' files, with the exports and backups below. An
 * import moves through three steps held in one `step` value: source, preview and done.
 * `runPreview` checks the draft and asks for a preview, and `commit` sends the preview's id with
 * the user's choices; both go through `advance`, which keeps the busy flag, the error and the next
 * step in line. The draft is kept apart from the step, so going back from a preview finds the
 * source as it was entered.
 */
import { useId, useState } from 'react'
import { useTranslation } from 'react-i18next'
import type { ImportPreviewView } from '#contract/ipc/views/data'
import { messageOf } from '#core-model/errors'
import { newId } from '#core-model/ids'
import type { ImportChoices, ImportKind, ImportReport } from '#core-model/records/import-records'
import { invoke } from '../../../../bridge.ts'
import { Button } from '../../../../kit/controls/Button.tsx'
import { SegmentedControl } from '../../../../kit/controls/SegmentedControl.tsx'
import { Select } from '../../../../kit/controls/Select.tsx'
import { Textarea } from '../../../../kit/controls/Textarea.tsx'
import { ErrorText } from '../../../../kit/display/ErrorText.tsx'
import { HelpText } from '../../../../kit/display/HelpText.tsx'
import { pickPath } from '../../../../kit/file-dialogs.ts'
import { useDraft } from '../../../../kit/forms/draft.ts'
import { Field } from '../../../../kit/forms/Field.tsx'
import { Group } from '../../../../kit/forms/Group.tsx'
import { TextField } from '../../../../kit/forms/TextField.tsx'
import { helpScope } from '../../../../kit/help/help-scope.ts'
import { InfoTip } from '../../../../kit/help/InfoTip.tsx'
import { SuccessIcon } from '../../../../kit/icons.tsx'
import { PageFrame } from '../../../../kit/screens/PageFrame.tsx'
import { focusTitle, pageTitle } from '../../../../kit/screens/screen-focus.ts'
import { useScreenIntent } from '../../../../state/intents.ts'
import { useCloseOnLock } from '../../../../state/lock.ts'
import { cancelImport, unlessCancelled } from '../../../../workspace/imports.ts'
import { Warnings } from '../../Warnings.tsx'
import { ExportBackup } from './ExportBackup.tsx'
import { PreviewStep } from './PreviewStep.tsx'
import {
  CSV_FIELDS,
  IMPORT_KINDS,
  NOTHING_ENTERED,
  type Source,
  createdCount,
  effectiveMode,
  offersRegistry,
  previewRequest,
  sourceProblem,
} from './source.ts'

export function ImportExportPage() {
  const { t } = useTranslation('settings')
  return (
    <PageFrame title={t('categories.importExport')}>
      <ImportSection />
      <ExportBackup />
    </PageFrame>
  )
}

/**
 * Each step carries just the data it shows. `allowFiles` stays with the preview it was used for,
 * so that a later approval can add to it.
 */
type Step =
  | { name: 'source' }
  | { name: 'preview'; preview: ImportPreviewView; allowFiles: string[] }
  | { name: 'done'; report: ImportReport }

function ImportSection() {
  const { t } = useTranslation(['settings', 'common'])
  const { values: source, change } = useDraft<Source>({ kind: 'ssh_config', mode: 'file', ...NOTHING_ENTERED })
  const [step, setStep] = useState<Step>({ name: 'source' })
  // Kept here and not in `PreviewStep`, which is keyed by the preview's id and starts afresh with
  // each new preview. The chosen vault survives that.
  const [targetVaultId, setTargetVaultId] = useState<string>()
  // True during both a preview and a commit, while `reading` is set only for a preview.
  // `canCancel` uses the difference: a preview under way can be cancelled, a commit can't.
  const [busy, setBusy] = useState(false)
  /** The id of the import that is being read. */
  const [reading, setReading] = useState<string>()
  const [error, setError] = useState<string>()

  // The message was about the source as it stood before, so any change removes it.
  function changeSource(changes: Partial<Source>) {
    setError(undefined)
    change(changes)
  }
  // Also serves as the cancel button of the preview step, where a further read may be running. It
  // is cancelled first, because its answer would otherwise bring the user back to a preview.
  function backToSource() {
    if (reading) cancelImport(reading)
    setError(undefined)
    setStep({ name: 'source' })
  }
  // The main process drops its previews when the application locks.
  useCloseOnLock(() => step.name === 'preview' && backToSource())
  useScreenIntent('importExport', ({ kind }) => {
    // A kind that isn't in the list leaves the current choice alone. The title gets the focus
    // either way.
    const wanted = IMPORT_KINDS.find(({ value }) => value === kind)
    if (wanted) change({ kind: wanted.value })
    // Tab would otherwise lead through all categories first.
    focusTitle(pageTitle())
  })

  /** After an error, the step stays and shows the message. */
  function advance(request: () => Promise<Step | undefined>) {
    // A request has three outcomes: a step to go to, undefined after a cancel, which changes
    // nothing and shows no error, or a failure, whose message is shown.
    setError(undefined)
    setBusy(true)
    request()
      .then(
        (next) => next && setStep(next),
        (failure: unknown) => setError(messageOf(failure)),
      )
      .finally(() => {
        // Runs after all three outcomes, so neither the busy state nor the Cancel button outlasts
        // the request.
        setBusy(false)
        setReading(undefined)
      })
  }

  // `allowFiles` is the full list for this request, not just what was newly approved. If "a" was
  // allowed before and the preview step now reports "a" and "b", the next request carries "a" and
  // "b" once each.
  function runPreview(allowFiles: string[]) {
    const problem = sourceProblem(source)
    // A problem found in the draft ends here, before anything is marked as busy or sent.
    if (problem) return setError(t(problem))
    const request = previewRequest(source, allowFiles)
    // Made on this side before the request goes out, because cancelling needs an id while there is
    // no answer yet.
    const importId = newId()
    setReading(importId)
    advance(async () => {
      // A cancelled import comes back without a preview, and `&&` passes that on to `advance` as
      // "stay here".
      const preview = await unlessCancelled(invoke('import.preview', { ...request, importId }))
      return preview && { name: 'preview', preview, allowFiles }
    })
  }

  // Refers to the records by preview id alone. It sets no `reading` id, so there is nothing to
  // cancel once it has started.
  const commit = (previewId: string, choices: ImportChoices) =>
    advance(async () => ({ name: 'done', report: await invoke('import.commit', { previewId, choices }) }))

  // Built once for two places: below the source fields, or handed to the preview step, which stays
  // open after a failed commit.
  const failure = error && <ErrorText>{error}</ErrorText>
  return (
    <Group title={t('importExport.importTitle')}>
      <div className="flex flex-col gap-4 p-3">
        {step.name === 'source' && (
          <>
            <SourceFields source={source} onChange={changeSource} />
            {failure}
            <div className="flex gap-2">
              <Button variant="primary" busy={busy} onClick={() => runPreview([])}>
                {t('importExport.preview')}
              </Button>
              {reading && <Button onClick={() => cancelImport(reading)}>{t('common:actions.cancel')}</Button>}
            </div>
          </>
        )}
        {step.name === 'preview' && (
          <PreviewStep
            key={step.preview.previewId}
            preview={step.preview}
            targetVaultId={targetVaultId}
            busy={busy}
            canCancel={!busy || reading !== undefined}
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
              // Empties the entered values before the source step returns, so the last import's
              // input doesn't show up again. Going back from a preview skips this and keeps them.
              change(NOTHING_ENTERED)
              backToSource()
            }}
          />
        )}
      </div>
    </Group>
  )
}

function DoneStep({ report, onAgain }: { report: ImportReport; onAgain: () => void }) {
  const { t } = useTranslation('settings')
  const { updated, skipped, warnings } = report
  // `report.created` is split by kind, so it is summed for the headline. The success icon needs at
  // least one created or updated record: a report of 0 created, 0 updated and 5 skipped goes
  // without it.
  const created = createdCount(report)
  return (
    <>
      <p role="status" className="flex items-center gap-2 font-medium">
        {created + updated > 0 && <SuccessIcon className="text-success" />}
        {t('importExport.report', { created, updated, skipped })}
      </p>
      <CreatedKinds created={report.created} />
      <Warnings label={t('importExport.warnings')} warnings={warnings} />
      <Button autoFocus className="self-start" onClick={onAgain}>
        {t('importExport.newImport')}
      </Button>
    </>
  )
}

/** Folders and tags come along with hosts, and a bare sum of them would read as the number of hosts. */
function CreatedKinds({ created }: Pick<ImportReport, 'created'>) {
  const { t } = useTranslation('settings')
  // Kinds missing from the report count as 0, and those without a text of their own are added up
  // as "others". For example, { host: 3, group: 2, tag: 4 } gives three parts: 3 hosts, 2 groups
  // and 4 others.
  const { host = 0, group = 0, port_forward_rule: rule = 0, key = 0, ...rest } = created
  const other = Object.values(rest).reduce((sum, count) => sum + count, 0)
  const parts = [
    host > 0 && t('backups.hosts', { count: host }),
    group > 0 && t('importExport.groups', { count: group }),
    rule > 0 && t('importExport.rules', { count: rule }),
    key > 0 && t('backups.keys', { count: key }),
    other > 0 && t('backups.others', { count: other }),
  ].filter((part) => part !== false)
  // A single part would only repeat the sum in the line above, so the split appears from two parts
  // on. Otherwise the result is false, which React doesn't draw.
  return parts.length > 1 && <HelpText>{parts.join(' · ')}</HelpText>
}

/**
 * `onChange` takes just the fields that change; the others keep their values in the draft.
 */
interface SourceProps {
  source: Source
  onChange: (some: Partial<Source>) => void
}

function SourceFields({ source, onChange }: SourceProps) {
  const { t } = useTranslation('settings')
  const id = useId()
  // Choosing another kind leaves `source.mode` untouched, although the registry isn't offered for
  // each source. The control and the fields below therefore all follow this derived mode and not
  // the stored one.
  const mode = effectiveMode(source)
  return (
    <>
      <div className="flex flex-wrap items-end gap-3">
        <Field label={t('importExport.kind')} htmlFor={id} help="import.kind">
          <Select
            id={id}
            className="w-72 max-w-full"
            options={IMPORT_KINDS}
            value={source.kind}
            onValueChange={(kind) => onChange({ kind })}
          />
        </Field>
        <div className="flex items-center gap-1.5" {...helpScope}>
          <SegmentedControl<Source['mode']>
            aria-label={t('importExport.kind')}
            value={mode}
            options={[
              { value: 'file', label: t('importExport.fromFile') },
              { value: 'paste', label: t('importExport.pasteText') },
              ...(offersRegistry(source)
                ? [{ value: 'registry', label: t('importExport.fromRegistry') } as const]
                : []),
            ]}
            onChange={(chosen) => onChange({ mode: chosen })}
          />
          <InfoTip help="import.content" label={t('importExport.pasteText')} />
        </div>
      </div>
      {mode === 'registry' && <p className="text-sm text-muted">{t('importExport.registryHint')}</p>}
      {mode === 'file' && <FileChoice source={source} onChange={onChange} />}
      {mode === 'paste' && (
        <Textarea
          rows={6}
          wrap="off"
          aria-label={t('importExport.pasteText')}
          placeholder={t('importExport.pastePlaceholder')}
          className="font-mono text-sm/5"
          value={source.content}
          onChange={({ target }) => onChange({ content: target.value })}
        />
      )}
      {source.kind === 'csv' && <CsvColumns source={source} onChange={onChange} />}
    </>
  )
}

/** File dialogs hide the folder. */
const START_IN: { [Kind in ImportKind]?: 'ssh' | 'knownHosts' } = { ssh_config: 'ssh', known_hosts: 'knownHosts' }

/**
 * Both buttons write to the same `path`, so a folder chosen after a file replaces it, and the
 * other way round.
 */
function FileChoice({ source: { kind, path }, onChange }: SourceProps) {
  const { t } = useTranslation('settings')

  function chooser(title: string, options?: { directory: true }) {
    // Kinds without an entry in `START_IN` give undefined here. Spreading that adds nothing, so
    // the dialog opens without a given start.
    const start = START_IN[kind] && { startIn: START_IN[kind] }
    // Cancelling the dialog keeps the path chosen before.
    const choose = () =>
      void pickPath({ title, ...start, ...options }).then((chosen) => chosen && onChange({ path: chosen }))
    return <Button onClick={choose}>{title}</Button>
  }

  return (
    <div className="flex flex-wrap items-center gap-2">
      {chooser(t('importExport.chooseFile'))}
      {kind === 'securecrt' && chooser(t('importExport.chooseFolder'), { directory: true })}
      {path ? (
        <span className="min-w-0 font-mono text-sm wrap-anywhere select-text">{path}</span>
      ) : (
        <span className="text-muted">{t('importExport.noFileChosen')}</span>
      )}
    </div>
  )
}

/**
 * Lets the user name the column heading for each known field. `headings` is sent whole with one
 * entry replaced, so the other columns keep their text; the new entry has to come after the spread
 * to win over the old one. An emptied field stays in the object as ''.
 */
function CsvColumns({ source: { headings }, onChange }: SourceProps) {
  const { t } = useTranslation('settings')
  return (
    <div className="flex flex-col gap-2">
      <p className="text-sm text-muted">{t('importExport.mappingHint')}</p>
      <div className="grid grid-cols-3 gap-3">
        {CSV_FIELDS.map((field) => (
          <TextField
            key={field}
            label={field}
            placeholder={field}
            help="import.csvColumn"
            value={headings[field] ?? ''}
            onValueChange={(heading) => onChange({ headings: { ...headings, [field]: heading } })}
          />
        ))}
      </div>
    </div>
  )
}
