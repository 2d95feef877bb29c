/*
 * Copies files that are dropped or pasted on a terminal to where its shell can reach them, and
 * then types their paths. The window keeps one entry per pane, which is set when an upload starts,
 * replaced by each event and removed at the end. That entry drives the strip and also blocks a
 * second upload while one is running. Events name an upload and not a pane, so the pane is found
 * again by the upload's id.
 */
import { useTranslation } from 'react-i18next'
import { create } from 'zustand'
import type { EventPayload } from '#contract/ipc/messages'
import { newId } from '#core-model/ids'
import {
  TERMINAL_PASTE_MAX_BYTES,
  TERMINAL_UPLOAD_MAX_FILES,
  planTerminalUpload,
} from '#core-model/terminal/terminal-upload'
import { invoke, on, pathForFile } from '../../bridge.ts'
import { formatBytes } from '../../format/bytes.ts'
import { errorLine } from '../../format/error-detail.ts'
import { type PaneSlotProps, type QueuedProps, registerDialog, registerPaneSlot } from '../../frame/registry.ts'
import { i18n } from '../../i18n/i18n.ts'
import { Button } from '../../kit/controls/Button.tsx'
import { ErrorText } from '../../kit/display/ErrorText.tsx'
import { ProgressBar } from '../../kit/display/ProgressBar.tsx'
import { ignoreFailure, stopAll } from '../../state/subscriptions.ts'
import { without } from '../../state/without.ts'
import { openDialog } from '../../workspace/dialogs.ts'
import { notifyError } from '../../workspace/notices.ts'
import { registerTerminalAddon } from '../../workspace/runtime/addons.ts'
import { afterTyping } from '../../workspace/runtime/input.ts'
import { focusTerminal, sessionOfPane } from '../../workspace/runtime/runtimes.ts'
import { tabs } from '../../workspace/tabs.ts'
import { Question } from '../terminal/dialogs/Questions.tsx'

type UploadEvent = EventPayload<'terminal.upload'>

interface Upload extends Pick<UploadEvent, 'uploadId' | 'files' | 'bytesDone' | 'totalBytes'> {
  /** Why it has failed, or why the paths of the uploaded files were not typed. */
  error?: string
  /**
   * Set along with the error when the files did arrive, so that the strip says the paths were not
   * typed instead of that the upload failed.
   */
  isUploaded?: boolean
}

/** Uploads from this window, while they run or show an error. */
const useTerminalUploads = create<{ byPane: Record<string, Upload> }>(() => ({ byPane: {} }))
/**
 * Lets the plain functions below read and change the state outside of React.
 */
const { getState, setState } = useTerminalUploads

export function registerTerminalUploads(): () => void {
  return stopAll(
    on('terminal.upload', onUploadEvent),
    registerTerminalAddon({
      order: 50,
      // Disposing drops the pane's entry but cancels nothing. Later events of that upload find no
      // pane and are ignored.
      attach: ({ paneId }) => ({ onFiles: (files) => offerFiles(paneId, files), dispose: () => dismissUpload(paneId) }),
    }),
    registerPaneSlot({ id: 'upload', slot: 'overlay', order: 50, component: UploadStrip }),
    registerDialog('upload', UploadQuestion),
  )
}

/** A bar at the top of the pane with the progress of its upload, or the error. */
function UploadStrip({ pane: { paneId, spec } }: PaneSlotProps) {
  const { t } = useTranslation(['terminal', 'common'])
  // Selects one pane's entry, so progress in another pane does not render this strip again.
  const upload = useTerminalUploads(({ byPane }) => byPane[paneId])
  // A shell on this computer needs no copy.
  if (!upload || (spec.protocol === 'local' && !upload.error)) return null
  const { uploadId, files: count, bytesDone, totalBytes, error, isUploaded } = upload

  // A running upload keeps its entry after the request to cancel; the event that reports its end
  // removes it. An error has no more events to wait for, so it is removed at once.
  function end(): void {
    if (error) dismissUpload(paneId)
    // Fails if the upload has just ended.
    else ignoreFailure(invoke('terminal.uploadCancel', { uploadId }))
    focusTerminal(paneId)
  }

  return (
    <div
      role={error ? 'alert' : 'status'}
      className="absolute inset-x-2 top-2 flex flex-col gap-1.5 rounded-lg border bg-raised px-3 py-2 text-sm shadow-floating"
    >
      <div className="flex items-center justify-between gap-3">
        <span className="truncate font-medium tabular-nums">
          {error
            ? t(isUploaded ? 'upload.notTyped' : 'upload.failed', { count })
            : t('upload.running', { count, done: formatBytes(bytesDone), total: formatBytes(totalBytes) })}
        </span>
        <Button size="sm" onClick={end}>
          {error ? t('upload.dismiss') : t('common:actions.cancel')}
        </Button>
      </div>
      {error ? (
        <ErrorText small>{error}</ErrorText>
      ) : (
        <ProgressBar label={t('upload.progressLabel')} value={(100 * bytesDone) / totalBytes} />
      )}
    </div>
  )
}

/**
 * Confirming runs the check for a free session again in startUpload, because the pane may have
 * lost its session or begun another upload while the question was open.
 */
function UploadQuestion({ paneId, files, reason, bytes, close }: QueuedProps<'upload'>) {
  const { t } = useTranslation('terminal')
  const amount = { count: files.length, size: formatBytes(bytes) }
  return (
    <Question
      title={t(reason === 'many' ? 'upload.askManyTitle' : 'upload.askLargeTitle', amount)}
      description={t('upload.askBody', amount)}
      confirmLabel={t('upload.askConfirm')}
      onConfirm={() => void startUpload(paneId, files)}
      close={close}
    />
  )
}

/** Handles files that are dropped or pasted: copies them to where the shell can reach them, and types their paths. */
function offerFiles(paneId: string, files: File[]): void {
  const pane = tabs.getPane(paneId)
  if (pane?.kind !== 'terminal') return
  const plan = planTerminalUpload(pane.spec.protocol, files)
  // A plan without any files is dropped silently; every other refusal is told to the person.
  if (plan.kind === 'refuse') return plan.reason === 'empty' ? undefined : refuse(plan.reason)
  if (plan.kind === 'local' || !plan.confirm) return void startUpload(paneId, files)
  const { reason, bytes } = plan.confirm
  // Checked before asking, so that nobody confirms an upload that could not start anyway.
  if (freeSessionOf(paneId)) openDialog({ kind: 'upload', paneId, files, reason, bytes })
}

/**
 * Nothing is awaited between the check for a free session and setUpload. A second drop right after
 * the first therefore already finds the pane busy.
 */
async function startUpload(paneId: string, files: File[]): Promise<void> {
  const sessionId = freeSessionOf(paneId)
  if (!sessionId) return
  // The id is made here and not by the answer, so that events can be matched from the very first
  // one.
  const uploadId = newId()
  // Set before the request, because its events may arrive before its answer.
  setUpload(paneId, {
    uploadId,
    files: files.length,
    bytesDone: 0,
    totalBytes: files.reduce((sum, { size }) => sum + size, 0),
  })
  try {
    // All files are read before the request is made. If one of them is too large, its error skips
    // the request and ends in the same catch as a failed request.
    await invoke('terminal.upload', { uploadId, sessionId, files: await Promise.all(files.map(uploadItem)) })
  } catch (error) {
    // During the wait the pane may have been disposed of or have got another upload, whose entry
    // must stay.
    if (getState().byPane[paneId]?.uploadId === uploadId) dismissUpload(paneId)
    notifyError(error, i18n.t('terminal:upload.failedTitle'))
  }
}

/**
 * Running and failed events replace the entry, and any other status removes it. Paths are typed
 * only for 'ok', so an upload that ended in another way leaves the prompt alone.
 */
function onUploadEvent(event: UploadEvent): void {
  const { uploadId, status, files, bytesDone, totalBytes, insert = '', typingProblem } = event
  // The fallback to an empty list leaves paneId undefined for an upload that has no entry here,
  // such as one of another window.
  const [paneId] = Object.entries(getState().byPane).find(([, upload]) => upload.uploadId === uploadId) ?? []
  if (!paneId) return
  const progress = { uploadId, files, bytesDone, totalBytes }
  if (status === 'running') return setUpload(paneId, progress)
  if (status === 'failed') return setUpload(paneId, { ...progress, error: failureText(event) })
  dismissUpload(paneId)
  if (status !== 'ok') return
  if (typingProblem) {
    // The paths follow the reason, so they can still be read: for '/tmp/a ' the strip shows the
    // problem and then /tmp/a.
    const error = `${i18n.t(`terminal:typing.problem.${typingProblem}`)} ${insert}`
    setUpload(paneId, { ...progress, error, isUploaded: true })
  } else afterTyping(paneId, insert)
}

/**
 * Changes only what is shown; a running upload goes on.
 */
function dismissUpload(paneId: string): void {
  setState(({ byPane }) => ({ byPane: without(byPane, paneId) }))
}

/**
 * Replaces the whole entry instead of merging, so an old error or isUploaded cannot survive into a
 * new upload.
 */
function setUpload(paneId: string, upload: Upload): void {
  setState(({ byPane }) => ({ byPane: { ...byPane, [paneId]: upload } }))
}

/** The pane's session if it can accept files now; otherwise tells the person why not. */
function freeSessionOf(paneId: string): string | undefined {
  const sessionId = sessionOfPane(paneId)
  const upload = getState().byPane[paneId]
  // An entry with an error does not block the pane. The next upload simply takes its place.
  if (sessionId && (!upload || upload.error)) return sessionId
  refuse(sessionId ? 'busy' : 'notConnected')
  return undefined
}

function refuse(reason: 'telnet' | 'serial' | 'tooMany' | 'notConnected' | 'busy'): void {
  notifyError(
    i18n.t(`terminal:upload.refused.${reason}`, { max: TERMINAL_UPLOAD_MAX_FILES }),
    i18n.t('terminal:upload.refusedTitle'),
  )
}

/**
 * A file on disk is sent as its path alone. Content without a path, such as a pasted image, is
 * sent as bytes, and its size is checked before it is read into memory.
 */
async function uploadItem(file: File) {
  const path = pathForFile(file)
  if (path) return { path }
  if (file.size > TERMINAL_PASTE_MAX_BYTES) {
    const max = formatBytes(TERMINAL_PASTE_MAX_BYTES)
    throw new Error(i18n.t('terminal:upload.refused.pasteTooLarge', { max }))
  }
  // An unnamed image/png becomes pasted.png; without a type there is no second part, which gives
  // pasted.bin.
  return {
    name: file.name || `pasted.${file.type.split('/')[1] ?? 'bin'}`,
    data: new Uint8Array(await file.arrayBuffer()),
  }
}

/**
 * A missing SFTP service gets an explanation in front of the detail; other errors show the detail
 * alone.
 */
function failureText({ error }: UploadEvent): string {
  if (!error) return i18n.t('terminal:upload.failedNoDetail')
  const detail = errorLine(error)
  return error.kind === 'SFTP_UNAVAILABLE' ? `${i18n.t('terminal:upload.refused.noSftp')} ${detail}` : detail
}
