import type { TFunction } from 'i18next'
import { type ReactNode, useEffect, useMemo, useRef, useState } from 'react'
import { useTranslation } from 'react-i18next'
import type { PullView, PushView } from '#contract/ipc/views/fleet'
import { FleetTargetPicker } from '../../../fleet/FleetTargetPicker.tsx'
import { failedText } from '../../../fleet/failed.ts'
import { HOST_MARKS } from '../../../fleet/marks.tsx'
import { fleetHostIds, fleetRequest, hasTooMany, tickedTargets } from '../../../fleet/targets.ts'
import { errorText } from '../../../format/connect.ts'
import { i18n } from '../../../i18n/i18n.ts'
import { cn } from '../../../kit/cn.ts'
import { Button } from '../../../kit/controls/Button.tsx'
import { ProgressBar } from '../../../kit/display/ProgressBar.tsx'
import { useForm } from '../../../kit/forms/form-state.ts'
import { FormDialog } from '../../../kit/forms/FormDialog.tsx'
import { useSubmit } from '../../../kit/forms/submit.ts'
import { Dialog } from '../../../kit/layers/Dialog.tsx'
import { toast } from '../../../kit/layers/toast.ts'
import { VirtualList } from '../../../kit/screens/VirtualList.tsx'
import { noteJob } from '../../../state/prompts.ts'
import type { HostsDialogProps } from '../screen/dialog-props.ts'
import { DialogFailure } from '../screen/DialogFailure.tsx'

type Kind = 'push' | 'pull'

/** The number of hosts that a toast has room for. */
const HOSTS_NAMED = 3
/** The hosts that have the file, or gave it. */
const COPIED = ['done', 'skipped']

interface CopySetupProps<Values extends object> extends HostsDialogProps<'push'> {
  kind: Kind
  /** What is asked about the file. */
  values: Values
  hasFile: (values: Values) => boolean
  start: (values: Values, targets: ReturnType<typeof fleetRequest>) => Promise<unknown>
  /** The fields for the file. */
  children: (form: Pick<ReturnType<typeof useForm<Values, object>>, 'values' | 'change' | 'bind'>) => ReactNode
}

/** The form that starts a push or pull. */
export function CopySetup<Values extends object>(props: CopySetupProps<Values>) {
  const { kind, hasFile, start, children, hostIds, library, onClose } = props
  const { t } = useTranslation('hosts')
  const { hosts, tags } = library
  // Sorted by label, which is then the order of the progress, too.
  const [targets, setTargets] = useState(() => tickedTargets(fleetHostIds(tickedTargets(hostIds), hosts, tags)))
  const count = useMemo(() => fleetHostIds(targets, hosts, tags).length, [targets, hosts, tags])
  const form = useForm({ values: props.values, submit: (values) => start(values, fleetRequest(targets)) })
  const isComplete = hasFile(form.values) && count > 0 && !hasTooMany(targets)
  return (
    <FormDialog
      open
      onOpenChange={onClose}
      size="lg"
      title={t(`${kind}.title`)}
      description={t(`${kind}.body`)}
      submitLabel={t(`${kind}.start`, { count })}
      submitDisabled={!isComplete}
      {...form.dialog}
    >
      {children(form)}
      <FleetTargetPicker value={targets} onChange={setTargets} hosts={hosts} tags={tags} help={`${kind}.hosts`} />
    </FormDialog>
  )
}

type Line = (PushView | PullView)['hosts'][number]

interface CopyProgressProps {
  kind: Kind
  view: PushView | PullView
  description: string
  /** What went wrong after the last host. */
  failure?: string | undefined
  cancel: () => void
  retry: () => Promise<unknown>
  onClose: () => void
}

export const MIB = 2 ** 20

/** The progress of a push or pull for each host. Closing it does not stop the job. */
export function CopyProgress({ kind, view, description, failure, cancel, retry, onClose }: CopyProgressProps) {
  const { t } = useTranslation(['hosts', 'common', 'profile', 'snippets'])
  const lines: Line[] = view.hosts
  const count = lines.filter(({ status }) => status === 'failed' || status === 'cancelled').length
  const again = useSubmit(true, retry)
  const close = useRef<HTMLButtonElement>(null)
  // Cancel and Retry replace each other, so a key meant for one must not press the other.
  useEffect(() => {
    if (document.activeElement?.closest('[role=dialog]')?.contains(close.current)) close.current?.focus()
  }, [view.running])

  const footer = (
    <>
      {view.running ? (
        <Button onClick={cancel}>{t(`${kind}.cancel`)}</Button>
      ) : (
        (count > 0 || failure) && (
          <Button busy={again.isBusy} onClick={again.submit}>
            {count > 0 ? t(`${kind}.retry`, { count }) : t('profile:retry')}
          </Button>
        )
      )}
      <Button ref={close} autoFocus variant="primary" onClick={onClose}>
        {t('common:actions.close')}
      </Button>
    </>
  )
  const title = t(`${kind}.progressTitle`, { name: view.fileName })
  return (
    <Dialog
      open
      onOpenChange={onClose}
      size="lg"
      title={title}
      description={[description, failedText(lines)].filter(Boolean).join(' · ')}
      footer={footer}
    >
      <DialogFailure message={again.error ?? failure} />
      <VirtualList
        role="list"
        aria-label={t('fleet.hosts')}
        aria-live="polite"
        tabIndex={0}
        className="h-auto max-h-96 rounded-lg border"
        inset={4}
        items={lines}
        estimateSize={32}
        renderItem={(line) => <HostLine kind={kind} line={line} />}
      />
    </Dialog>
  )
}

function HostLine({ kind, line }: { kind: Kind; line: Line }) {
  const { t } = useTranslation('hosts')
  const { label, status } = line
  return (
    <div role="listitem" aria-atomic className="flex items-start gap-2.5 px-3 py-1.5">
      <span className="flex h-5 items-center">{HOST_MARKS[status]}</span>
      <span title={label} className="w-1/3 shrink-0 truncate leading-5 font-medium">
        {label}
      </span>
      <span
        className={cn(
          'flex-1 text-sm/5 wrap-anywhere tabular-nums',
          status === 'failed' ? 'text-danger select-text' : 'text-muted',
        )}
      >
        {statusText(kind, line, t)}
      </span>
      {(status === 'uploading' || status === 'downloading') && (
        <ProgressBar
          className="w-1/3 self-center"
          value={percentOf(line)}
          label={t(`${kind}.progressLabel`, { host: label })}
        />
      )}
    </div>
  )
}

function statusText(kind: Kind, line: Line, t: TFunction<'hosts'>): string {
  const { status, totalBytes } = line
  const pct = percentOf(line)
  switch (status) {
    case 'uploading':
      return totalBytes > 0 ? t('push.status.uploadingPct', { pct }) : t('push.status.uploading')
    case 'downloading':
      return totalBytes > 0 ? t('pull.status.downloadingPct', { pct }) : t('pull.status.downloading')
    case 'skipped':
      return t('push.status.skipped')
    case 'too-large':
      return t('pull.status.tooLarge', { size: Math.ceil(totalBytes / MIB) })
    case 'failed':
      return t(`${kind}.status.failed`, { message: line.error ? errorText(line.error) : '' })
    default:
      return t(`${kind}.status.${status}`)
  }
}

/** For a job that went on after its dialog was closed. */
export function reportEnd(kind: Kind, view: PushView | PullView, summary: string, hasFailed = false): void {
  const t = i18n.getFixedT(null, 'hosts')
  const lines: Line[] = view.hosts
  const failed = lines.filter(({ status }) => status === 'failed')
  const others = lines.filter(({ status }) => status !== 'failed' && !COPIED.includes(status))
  const left = [...failed, ...others]
  const named = left.slice(0, HOSTS_NAMED).map((line) => `${line.label}: ${statusText(kind, line, t)}`)
  const more = left.length - named.length
  toast({
    title: t(`${kind}.progressTitle`, { name: view.fileName }),
    description: [summary, ...named, ...(more > 0 ? [`+${more}`] : [])].join(' · '),
    variant: hasFailed || failed.length > 0 ? 'error' : others.length > 0 ? 'warning' : 'success',
  })
}

/** A file may grow while it is copied. */
const percentOf = ({ bytesDone, totalBytes }: Line): number => Math.min(100, Math.round((bytesDone * 100) / totalBytes))

/** A kind of job that runs in the main process, and sends its whole state at every change. */
export interface JobSource<View> {
  kind: Kind
  /** Returns the unsubscribe function. */
  listen: (listener: (view: View) => void) => () => void
  idOf: (view: View) => string
  cancel: (id: string) => void
  /** Called when the job has ended and no dialog shows it any more. `isNews`: none has shown its end. */
  forget: (view: View, isNews: boolean) => void
}

/** Starts or repeats the job. Undefined if nothing was started. */
type JobRequest<View> = () => Promise<View | undefined>

/** The job of a dialog, undefined until a request has started it. `source` must be a constant. */
export function useJob<View extends { running: boolean }>(source: JobSource<View>) {
  const [view, setView] = useState<View>()
  const watch = useRef<JobWatch<View>>(undefined)
  useEffect(() => {
    const own = (watch.current = new JobWatch(source, setView))
    return () => own.release()
  }, [source])
  return { view, ask: async (request: JobRequest<View>) => watch.current?.ask(request) }
}

class JobWatch<View extends { running: boolean }> {
  readonly #source: JobSource<View>
  readonly #show: (view: View) => void
  readonly #unsubscribe: () => void
  #view: View | undefined
  /** The newest state of each job while a request is pending, since a short job may end before its answer arrives. */
  #heard: Map<string, View> | undefined
  #isReleased = false
  #isNews = false

  constructor(source: JobSource<View>, show: (view: View) => void) {
    this.#source = source
    this.#show = show
    this.#unsubscribe = source.listen((view) => {
      const id = source.idOf(view)
      this.#heard?.set(id, view)
      if (this.#view && source.idOf(this.#view) === id) this.#take(view)
      this.#endIfOver()
    })
  }

  async ask(request: JobRequest<View>): Promise<void> {
    const heard = (this.#heard = new Map<string, View>())
    try {
      const answer = await request()
      if (answer) this.#take(heard.get(this.#source.idOf(answer)) ?? answer)
    } finally {
      this.#heard = undefined
      this.#endIfOver()
    }
  }

  /** A running job continues, and is watched until it ends. */
  release(): void {
    this.#isReleased = true
    this.#isNews = this.#view?.running ?? false
    this.#endIfOver()
  }

  #take(view: View): void {
    this.#view = view
    const { kind, idOf, cancel } = this.#source
    const id = idOf(view)
    const cancelLabel = i18n.t(`hosts:${kind}.cancel`)
    noteJob(id, view.running ? { cancelLabel, cancel: () => cancel(id) } : undefined)
    this.#show(view)
  }

  #endIfOver(): void {
    if (!this.#isReleased || this.#heard || this.#view?.running) return
    this.#unsubscribe()
    if (this.#view) this.#source.forget(this.#view, this.#isNews)
  }
}
