/*
 * Renders the buttons that fit the phase of a connection, and a details area with the raw error
 * and the log. `Controls` holds the open state and the log, and hands the log to both the details
 * and the buttons of a failed view. No button acts on the connection itself: each choice goes to
 * the owner through the callbacks in `ConnectActions`, and the owner's `can` decides which actions
 * besides "retry" are offered.
 */
import { useId, useState } from 'react'
import { useTranslation } from 'react-i18next'
import type { ConnLogEntry } from '#contract/ipc/views/sessions'
import { formatConnectText } from '../../format/connect.ts'
import { copyText } from '../../kit/clipboard.ts'
import { Button } from '../../kit/controls/Button.tsx'
import { OutsideText } from '../../kit/display/OutsideText.tsx'
import { ChevronIcon } from '../../kit/icons.tsx'
import { captionClass } from '../../kit/styles.ts'
import type { ConnectScreenView } from '../../workspace/connect-progress.ts'
import { LogLines, formatLog, useConnectLog } from './log/LogLines.tsx'
import type { ConnectFailureView, FailureAction } from './texts.ts'

/**
 * Translation keys for the buttons made from a list of actions. The retry button of the retrying
 * phase is written out separately and has its own text.
 */
const ACTION_KEY = {
  retry: 'action.retry',
  'key-file': 'action.keyFile',
  agent: 'action.agent',
  legacy: 'action.legacy',
  credentials: 'action.credentials',
  'edit-host': 'action.editHost',
  'edit-jump': 'action.editJump',
  'known-hosts': 'action.knownHosts',
} as const

/** What the owner of a connect screen can do about the connection. */
export interface ConnectActions {
  /** Whether the owner can carry out an action other than "retry". */
  can: (action: FailureAction) => boolean
  /**
   * Only the buttons of a failed view pass `jumpHostId`, taken from the failure. "Retry now" and
   * the other ways to log in leave it out.
   */
  onAction: (action: FailureAction, jumpHostId?: string) => void
  /**
   * Serves both Cancel while connecting and Stop while retrying. These buttons call it at once,
   * with no confirmation in between.
   */
  onCancel: () => void
  /** If given, a failed view has a Close button. */
  onClose?: () => void
  /** More buttons for a failed view. */
  extra?: { label: string; run: () => void }[]
}

interface ControlsProps extends ConnectActions, Pick<ConnectScreenView, 'progress' | 'motion'> {
  /** The progress id, which selects the log. */
  id: string
  size: 'sm' | 'md'
  /**
   * Can be set while retrying, too: its raw text then appears in the details, but its actions are
   * offered only once the phase is "failed".
   */
  failure: ConnectFailureView | undefined
  /** Cancel is then among the question's own buttons. */
  isAsking: boolean
  /** What the person can do instead of answering. */
  otherWays: readonly FailureAction[]
}

/** The buttons of a connection that is not up, and the details that the last one opens. */
export function Controls(props: ControlsProps) {
  const { id, progress, motion, size, failure, isAsking, otherWays, can, onAction, onCancel } = props
  const { phase } = progress
  const { t } = useTranslation('connect')
  const detailsId = useId()
  const [isOpen, setOpen] = useState(false)
  // Read here rather than in `Details`, because a failed view's copy button needs the log even
  // while the details are closed. The last argument is true once the attempt is neither connecting
  // nor retrying.
  const log = useConnectLog(id, isOpen, phase !== 'connecting' && phase !== 'retrying')

  // `|| undefined` matters for `data-late`: React would write a false value out as "false",
  // whereas undefined removes the attribute. The details container stays mounted while hidden, so
  // `aria-controls` keeps pointing to an existing element; only its content is mounted on opening.
  return (
    <>
      {/* Delayed, so that a fast connection does not flash a button. */}
      <div data-late={(motion && phase === 'connecting' && !isAsking) || undefined} className="connect-buttons">
        {phase === 'connecting' && !isAsking && (
          <Button size={size} onClick={onCancel}>
            {t('action.cancel')}
          </Button>
        )}
        {otherWays.filter(can).map((action) => (
          <Button key={action} size={size} onClick={() => onAction(action)}>
            {t(ACTION_KEY[action])}
          </Button>
        ))}
        {phase === 'retrying' && (
          <>
            <Button size={size} variant="primary" onClick={() => onAction('retry')}>
              {t('action.retryNow')}
            </Button>
            <Button size={size} onClick={onCancel}>
              {t('action.stop')}
            </Button>
          </>
        )}
        {phase === 'failed' && failure && <FailureActions {...props} failure={failure} log={log} />}
        <Button
          size={size}
          variant="text"
          aria-expanded={isOpen}
          aria-controls={detailsId}
          className="text-muted"
          onClick={() => setOpen(!isOpen)}
        >
          {t('details.show')}
          <ChevronIcon direction={isOpen ? 'down' : 'right'} className="size-3.5" />
        </Button>
      </div>
      <div id={detailsId} hidden={!isOpen} className="flex flex-col gap-1.5 text-start">
        {isOpen && <Details raw={failure?.raw} log={log} />}
      </div>
    </>
  )
}

function FailureActions(props: ControlsProps & { failure: ConnectFailureView; log: ConnLogEntry[] }) {
  const { size, failure, log, extra = [], can, onAction, onClose } = props
  const { t } = useTranslation('connect')
  // Lasts until the failed phase ends, since that unmounts the component; the next failure starts
  // with the plain label again.
  const [isCopied, setCopied] = useState(false)

  async function copyDetails(): Promise<void> {
    // A missing reason becomes an empty array, which `flatMap` drops, so it leaves no blank line.
    const texts = [failure.title, failure.reason].flatMap((message) => (message ? formatConnectText(message) : []))
    // The empty string puts one blank line between the error and the log: title, reason, raw text,
    // blank, log. With an empty log, both are left out. If copying does not succeed, the label
    // stays or becomes "copy" again.
    setCopied(await copyText([...texts, failure.raw, ...(log.length > 0 ? ['', formatLog(log)] : [])].join('\n')))
  }

  // "retry" skips the `can` check, since `can` answers only for the other actions. Labels in
  // `extra` serve as React keys, so they have to differ from each other.
  return (
    <>
      {failure.actions
        .filter((action) => action === 'retry' || can(action))
        .map((action) => (
          <Button
            key={action}
            size={size}
            variant={action === 'retry' ? 'primary' : 'secondary'}
            onClick={() => onAction(action, failure.jumpHostId)}
          >
            {t(ACTION_KEY[action])}
          </Button>
        ))}
      {extra.map(({ label, run }) => (
        <Button key={label} size={size} onClick={run}>
          {label}
        </Button>
      ))}
      <Button size={size} onClick={() => void copyDetails()}>
        {t(isCopied ? 'details.copied' : 'action.copy')}
      </Button>
      {onClose && (
        <Button size={size} onClick={onClose}>
          {t('action.close')}
        </Button>
      )}
    </>
  )
}

/**
 * Mounted only while open. The error section disappears without raw text, while the log section
 * stays and shows a note when empty. Its copy button keeps its label and hands the confirmation
 * text to `copyText` instead.
 */
function Details({ raw, log }: { raw: string | undefined; log: ConnLogEntry[] }) {
  const { t } = useTranslation('connect')
  return (
    <>
      {raw && (
        <>
          <h3 className={captionClass}>{t('details.error')}</h3>
          <OutsideText>{raw}</OutsideText>
        </>
      )}
      <div className="flex items-center justify-between">
        <h3 className={captionClass}>{t('details.log')}</h3>
        <Button
          size="sm"
          variant="text"
          disabled={log.length === 0}
          onClick={() => void copyText(formatLog(log), t('details.copied'))}
        >
          {t('action.copyLog')}
        </Button>
      </div>
      {log.length > 0 ? (
        <LogLines entries={log} label={t('details.log')} className="max-h-40" />
      ) : (
        <p className="text-muted">{t('details.empty')}</p>
      )}
    </>
  )
}
