/*
 * Renders the text of a connection: a headline while it is in progress, and a card with title and
 * reason once it has failed. The wording comes from `connectHeadline` and the failure view; this
 * code decides which lines appear and how they are announced.
 */
import type { ConnectProgress } from '#core-model/connect/connect-progress'
import { formatConnectText } from '../../../format/connect.ts'
import { cn } from '../../../kit/cn.ts'
import { WarningIcon } from '../../../kit/icons.tsx'
import { captionClass } from '../../../kit/styles.ts'
import type { ConnectFailureView } from '../texts/failure.ts'
import { connectHeadline } from '../texts/headline.ts'
import { Card } from './Card.tsx'

interface TextBlockProps {
  progress: ConnectProgress
  now: number
  /** Hidden while a question replaces it. Screen readers still read it. */
  isHidden: boolean
}

/** The current step and what it waits for. An empty line keeps its height, so that nothing below moves. */
export function TextBlock({ progress, now, isHidden }: TextBlockProps) {
  // While retrying, the lead line is left out entirely. While hidden, `sub` is not rendered, so
  // the visually hidden block holds no more than lead and title.
  const { lead, title, sub } = connectHeadline(progress, now)
  return (
    <div className={isHidden ? 'sr-only' : 'flex flex-col gap-1'}>
      {progress.phase !== 'retrying' && <p className={cn(captionClass, 'min-h-lh')}>{lead}</p>}
      <p role="status" className="text-xl font-semibold text-balance">
        {title}
      </p>
      {!isHidden && <p className="min-h-lh text-muted">{sub}</p>}
    </div>
  )
}

/**
 * The title alone has the alert role, so the reason below it is not part of the announcement.
 */
export function FailureCard({ failure, anchor }: { failure: ConnectFailureView; anchor?: number }) {
  return (
    <Card tone="danger" anchor={anchor}>
      <div className="flex gap-2.5">
        <WarningIcon className="mt-0.5 text-danger" />
        <div className="flex min-w-0 flex-col gap-1.5">
          <p role="alert" className="text-lg font-semibold">
            {formatConnectText(failure.title)}
          </p>
          <Reason failure={failure} />
        </div>
      </div>
    </Card>
  )
}

/**
 * Both parts are optional; with neither, this renders nothing.
 */
export function Reason({ failure: { reason, at } }: { failure: ConnectFailureView }) {
  return (
    <>
      {reason && <p className="select-text">{formatConnectText(reason)}</p>}
      {at && <p className="text-sm text-muted">{formatConnectText(at)}</p>}
    </>
  )
}
