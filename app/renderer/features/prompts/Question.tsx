import { type ReactNode, createContext, use, useEffect, useEffectEvent, useId, useRef } from 'react'
import { useTranslation } from 'react-i18next'
import { Button } from '../../kit/controls/Button.tsx'
import { AnswerKey } from '../../kit/layers/AnswerKey.tsx'
import { firstControl, firstField } from '../../kit/layers/focus.ts'
import { UnaskedDialog } from '../../kit/layers/UnaskedDialog.tsx'
import { useJobs } from '../../state/prompts.ts'

export interface Place {
  /** "web asks" */
  asks?: string
  /** Reports at every change whether any answer contains text. */
  onDirty: (isTyped: boolean) => void
  isInFocusedPane: boolean
  /** Cancels the whole connection. */
  onCancel: () => void
}

/** Provided by a connect screen. Without it, a question is shown as a dialog. */
export const PlaceContext = createContext<Place | null>(null)

interface QuestionProps {
  title: string
  description?: ReactNode
  /** The job on many hosts that the connection is for. */
  jobId: string | undefined
  /** The buttons after Cancel. */
  buttons: ReactNode
  /** Called when the dialog is refused. */
  onRefuse: () => void
  children: ReactNode
}

/** The frame of a connection's question, in its connect screen or as a dialog. */
export function Question({ title, description, jobId = '', buttons, onRefuse, children }: QuestionProps) {
  const { t } = useTranslation()
  const titleId = useId()
  const place = use(PlaceContext)
  const job = useJobs((jobs) => jobs[jobId])
  const question = useRef<HTMLDivElement>(null)
  const reportTyped = () => question.current && place?.onDirty(holdsText(question.current))
  const reportFirst = useEffectEvent(reportTyped)
  // After a look elsewhere it opens with what was typed before.
  useEffect(() => void reportFirst(), [])

  function cancelJob(): void {
    job?.cancel()
    onRefuse()
  }

  const footer = (
    <>
      {job && !place && (
        <Button className="mr-auto" onClick={cancelJob}>
          {job.cancelLabel}
        </Button>
      )}
      <Button onClick={place?.onCancel ?? onRefuse}>{t('actions.cancel')}</Button>
      {buttons}
    </>
  )
  if (!place)
    return (
      <UnaskedDialog title={title} description={description} footer={footer}>
        {children}
      </UnaskedDialog>
    )
  return (
    <div
      ref={question}
      role="group"
      aria-labelledby={titleId}
      aria-describedby={description ? `${titleId}-more` : undefined}
      className="group flex flex-col gap-3"
      onInput={reportTyped}
    >
      <header className="flex flex-col gap-1">
        {/* Beside the buttons, the key would seem to belong to one of them. */}
        <div className="flex items-center justify-between gap-3">
          <p className="text-xs font-semibold wrap-anywhere text-warning">{place.asks}</p>
          <AnswerKey
            isOff={!place.isInFocusedPane}
            // A host key has no field, but a button that copies it. An Enter that follows must not press "Cancel".
            onPress={() =>
              (firstField(question.current) ?? firstControl(question.current))?.focus({ focusVisible: true })
            }
          />
        </div>
        <h2 id={titleId} className="text-lg font-semibold">
          {title}
        </h2>
        {description && (
          <p id={`${titleId}-more`} className="text-muted">
            {description}
          </p>
        )}
      </header>
      {children}
      <div className="mt-1 flex flex-wrap items-center justify-end gap-2">{footer}</div>
    </div>
  )
}

const holdsText = (question: Element): boolean =>
  Array.from(question.querySelectorAll('input')).some(({ type, value }) => type !== 'checkbox' && value !== '')
