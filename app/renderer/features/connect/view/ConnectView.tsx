/*
 * Shows a connection in progress over its pane and handles its keyboard input. Each render derives
 * the failure, slow hint, asker and layout from the progress, while useQuestion holds the open
 * prompt and the confirmation for stopping. Two layout effects place the focus, and onKeyDown
 * decides whether a key skips the view, cancels, fills the question's field or goes to onType. The
 * order of these checks matters, because a skippable view consumes keys that otherwise have other
 * meanings.
 */
import { type KeyboardEvent, useLayoutEffect, useRef } from 'react'
import { useTranslation } from 'react-i18next'
import { formatConnectText } from '../../../format/connect.ts'
import { isEscapeTaken } from '../../../kit/layers/escape.ts'
import { typeIntoField } from '../../../kit/layers/focus.ts'
import { isEditable, overlayOpen } from '../../../kit/layers/key-target.ts'
import { useNow } from '../../../state/clock.ts'
import { ConnectPrompt } from '../../prompts/ConnectPrompt.tsx'
import { isHostKeyMismatch } from '../../prompts/wording.ts'
import { Passage } from '../passage/Passage.tsx'
import { connectFailureView } from '../texts/failure.ts'
import { connectSlowHint } from '../texts/headline.ts'
import { connectAsker } from '../texts/route.ts'
import { NOT_TYPED } from '../terminal/type-ahead.ts'
import { Card } from './Card.tsx'
import { Controls } from './Controls.tsx'
import { layoutOf, useSizeRem } from './layout.ts'
import type { ConnectViewProps } from './props.ts'
import { useQuestion } from './question.ts'
import { StageList } from './StageList.tsx'
import { StopConfirmation } from './StopConfirmation.tsx'
import { FailureCard, Reason, TextBlock } from './TextBlock.tsx'
import './connect.css'

/**
 * Half a second is short enough for displayed whole seconds to change without a visible lag.
 */
const CLOCK_STEP_MS = 500

/** Covers a pane while it connects: shows the route, the current step, questions, and errors. */
export function ConnectView(props: ConnectViewProps) {
  const { id, progress, motion, screen, skippable, variant, active, onType, onSkip } = props
  const { phase, waypoints, wait } = progress
  const { t } = useTranslation('connect')
  const root = useRef<HTMLElement>(null)
  const { compact, layout, hasRoomForList } = layoutOf(useSizeRem(root), waypoints.length, variant)
  const isTrying = phase === 'connecting' || phase === 'retrying'
  // The clock gets an interval only while time matters. During a question, and once the connection
  // is ready or has failed, no elapsed time or countdown is shown.
  const now = useNow(isTrying && !wait ? CLOCK_STEP_MS : undefined)
  const question = useQuestion(id, props.onCancel)
  // A prompt left over from an earlier phase must not be drawn, nor receive typed text.
  const prompt = phase === 'connecting' ? question.prompt : undefined
  // When this is true, the controls and the slow hint give way to the skip line.
  const isUp = skippable || phase === 'ready'
  const failure = connectFailureView(progress)
  const slowHint = isUp ? undefined : connectSlowHint(progress, now)
  const asker = connectAsker(progress)
  // The position is a fraction of the route: with 3 waypoints, stop 1 gives 0.5 and stop 2 gives
  // 1. Stop 0 and the -1 of a failed search give undefined, so the card has no anchor. As stop
  // must exceed 0, the divisor is at least 1.
  const anchorAt = (stop: number) => (layout === 'row' && stop > 0 ? stop / (waypoints.length - 1) : undefined)
  const failedHop = progress.failure?.hop

  const promptId = prompt?.promptId
  // The prompt's id is a dependency, so each new question takes the focus again, even straight
  // after another one. While the user is asked to confirm stopping, the focus is left alone; it is
  // placed again when that ends.
  useLayoutEffect(() => {
    if (active && !question.isConfirming) takeFocus(root.current!, promptId !== undefined)
  }, [active, promptId, question.isConfirming])
  // The focused button has disappeared.
  useLayoutEffect(() => {
    // Browsers move the focus to the body when the focused element is removed. Without this, keys
    // would no longer reach the section.
    if (active && document.activeElement === document.body) takeFocus(root.current!, false)
  }, [active, phase, isUp])

  function onKeyDown(event: KeyboardEvent<HTMLElement>): void {
    const { key, ctrlKey, metaKey, altKey, target, currentTarget } = event
    // React also passes on events of a field's help, although it is in a portal elsewhere.
    if (NOT_TYPED.has(key) || !(target instanceof Node && currentTarget.contains(target))) return
    if (skippable) {
      // Combinations with a modifier keep their usual meaning and do not dismiss the view.
      if (ctrlKey || metaKey || altKey) return
      take(event)
      // The key is offered to onType first. If it is not accepted there, it dismisses the view.
      if (!onType?.(event)) onSkip()
    } else if (key === 'Escape' && isTrying) {
      // An Escape that something else has handled, or that a layer claims, must not also cancel
      // the connection.
      if (event.defaultPrevented || isEscapeTaken(event.nativeEvent)) return
      take(event)
      // Escape works as a toggle: the first press may open the confirmation, and a press while it
      // is open closes it and lets the connection go on.
      if (question.isConfirming) question.keepGoing()
      else question.requestCancel()
    } else if (target === currentTarget && phase === 'connecting') {
      // With a question open, typing goes to its field and is not offered to onType, so the answer
      // does not end up as input for the session.
      if (prompt) typeIntoField(event)
      else if (onType?.(event)) event.preventDefault()
    }
  }

  return (
    <section
      ref={root}
      tabIndex={-1}
      aria-label={t(phase === 'failed' ? 'view.labelFailed' : 'view.label', { host: progress.label })}
      data-variant={variant}
      data-screen={screen}
      data-compact={compact || undefined}
      data-skippable={skippable || undefined}
      data-takes-keys={(!isUp && !prompt) || undefined}
      style={{ transitionDuration: motion && `${motion.leaveMs}ms` }}
      className="connect-view"
      onKeyDown={onKeyDown}
      onClick={skippable ? onSkip : undefined}
    >
      <div className="connect-column">
        <Passage {...props} layout={layout} compact={compact} />
        {prompt && (
          <Card
            key={prompt.promptId}
            tone={isHostKeyMismatch(prompt) ? 'danger' : 'warning'}
            anchor={anchorAt(asker?.stop ?? waypoints.length - 1)}
          >
            <ConnectPrompt
              prompt={prompt}
              asks={asker && formatConnectText(asker.text)}
              onDirty={question.setDirty}
              onCancel={question.requestCancel}
            />
          </Card>
        )}
        {phase === 'failed' && failure ? (
          <FailureCard
            failure={failure}
            anchor={anchorAt(waypoints.findIndex(({ hop }) => hop !== undefined && hop === failedHop))}
          />
        ) : (
          <TextBlock progress={progress} now={now} isHidden={prompt !== undefined} />
        )}
        {phase === 'retrying' && failure && (failure.reason || failure.at) && (
          <Card tone="danger">
            <Reason failure={failure} />
          </Card>
        )}
        {hasRoomForList && !question.prompt && progress.stages.length > 1 && (
          <StageList progress={progress} now={now} />
        )}
        {slowHint && <p className="text-balance text-muted">{formatConnectText(slowHint)}</p>}
        {question.isConfirming && <StopConfirmation onKeep={question.keepGoing} onStop={question.cancel} />}
        {isUp ? (
          <p className="connect-skip text-sm text-muted">{skippable && t('pace.skipKey')}</p>
        ) : (
          <Controls {...props} size={compact ? 'sm' : 'md'} failure={failure} isAsking={prompt !== undefined} />
        )}
      </div>
    </section>
  )
}

/**
 * The first field of a question gets the focus, or its button that refuses. Text typed elsewhere must not become the
 * answer.
 */
function takeFocus(root: HTMLElement, isAsking: boolean): void {
  const focused = document.activeElement
  // An open overlay keeps the focus, and so does an editable field outside the parent element of
  // this view. A field within that parent may lose it.
  const isBusyElsewhere = overlayOpen() || (isEditable(focused) && !root.parentElement?.contains(focused))
  // A question moves the focus even from inside the view, for example from a button to the new
  // field. Otherwise a focus already inside stays where it is. If no descendant is marked for
  // keys, the section takes the focus, which its tabIndex of -1 allows.
  if (!isBusyElsewhere && (isAsking || !root.contains(focused)))
    (root.querySelector<HTMLElement>('[data-takes-keys]') ?? root).focus()
}

/**
 * Both calls are needed: one stops the browser's own action, the other keeps React handlers
 * further up from acting on the same key.
 */
function take(event: KeyboardEvent): void {
  event.preventDefault()
  event.stopPropagation()
}
