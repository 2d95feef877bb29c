import { type KeyboardEvent, type RefObject, useEffect, useEffectEvent, useLayoutEffect, useRef, useState } from 'react'
import { useTranslation } from 'react-i18next'
import { type ConnectProgress, isAutomaticReconnect } from '#core-model/connect/connect-progress'
import { formatConnectText } from '../../format/connect.ts'
import { Button } from '../../kit/controls/Button.tsx'
import { OutsideText } from '../../kit/display/OutsideText.tsx'
import { isEscapeTaken } from '../../kit/layers/escape.ts'
import { firstField, typeIntoField } from '../../kit/layers/focus.ts'
import { isEditable, overlayOpen } from '../../kit/layers/key-target.ts'
import { dropTypedTab, isTypedSince } from '../../kit/layers/keyboard.ts'
import { useNow } from '../../state/clock.ts'
import { useHosts } from '../../state/entities.ts'
import { hostName } from '../../state/host-names.ts'
import { CONNECT_PROMPT_KINDS, promptProgressId, usePromptsStore } from '../../state/prompts.ts'
import { type ConnectScreenView, skipConnectScreen, useConnectProgress } from '../../workspace/connect-progress.ts'
import { ConnectPrompt, isHostKeyMismatch, isPasswordRefused } from '../prompts/ConnectPrompts.tsx'
import { type ConnectActions, Controls } from './Controls.tsx'
import { Passage, type PassageProps } from './passage/Passage.tsx'
import { Card, FailureCard, Reason, StageList, TextBlock } from './Status.tsx'
import { alreadyUp, connectAsker, connectFailureView, connectSlowHint, connectSpeaker, OTHER_LOGINS } from './texts.ts'
import './connect.css'

const CLOCK_STEP_MS = 500
const NOT_TYPED = ['Tab', 'Shift', 'Control', 'Alt', 'AltGraph', 'Meta', 'CapsLock', 'ContextMenu']

// All in rem.
const COMPACT_BELOW: Size = { width: 26, height: 20 }
const ROW_REM_PER_STOP = 7
const LIST_FROM_REM = 30
const COLUMN_REM = { min: 33, max: 44 }

/** Props that the owner of a connect screen passes. */
interface ConnectOwnerProps extends ConnectActions, Pick<PassageProps, 'color'> {
  /** The progress id, which selects the questions and the log. */
  id: string
  /** A page fills the pane; an overlay is a card over the pane's content, which stays visible. */
  variant: 'page' | 'overlay'
  /** Whether the pane has the focus. Only then does the view move it. */
  active: boolean
  /** Gives the keyboard to what is behind the view, if that takes it while nothing is asked. */
  focusBehind?: () => void
  /** Offers the key that closes the view to the owner, who returns true to handle it. */
  onType?: (event: KeyboardEvent) => boolean
}

type ConnectScreenProps = ConnectOwnerProps & {
  /** The destination, if it is a saved host. */
  hostId: string | null
}

interface ConnectViewProps extends ConnectOwnerProps, ConnectScreenView, Pick<PassageProps, 'host'> {
  onSkip: () => void
}

/** The connect view for one progress id. It fills the nearest positioned ancestor. */
export function ConnectScreen(props: ConnectScreenProps) {
  const view = useConnectProgress(({ views }) => views[props.id])
  return view && <ViewOfHost {...props} {...view} onSkip={() => skipConnectScreen(props.id)} />
}

function ViewOfHost({ hostId, ...props }: ConnectScreenProps & ConnectViewProps) {
  const { data: hosts } = useHosts()
  const host = hostId ? hosts?.find(({ id }) => id === hostId) : undefined
  return <ConnectView {...props} progress={host ? named(props.progress, hostName(host)) : props.progress} host={host} />
}

/** An attempt gets the name of its host together with the route, so without a route it has none. */
function named(progress: ConnectProgress, label: string): ConnectProgress {
  if (progress.label) return progress
  const waypoints = progress.waypoints.map((waypoint) =>
    waypoint.kind === 'destination' ? { ...waypoint, label } : waypoint,
  )
  return { ...progress, label, waypoints }
}

/** Covers a pane while it connects: shows the route, the current step, questions, and errors. */
function ConnectView(props: ConnectViewProps) {
  const { id, progress, motion, screen, skippable, variant, active, focusBehind, onType, onSkip } = props
  const { phase, waypoints, wait } = progress
  const { t } = useTranslation('connect')
  const root = useRef<HTMLElement>(null)
  const { compact, layout, hasRoomForList } = layoutOf(useSizeRem(root), waypoints.length, variant)
  const isTrying = phase === 'connecting' || phase === 'retrying'
  const now = useNow(isTrying && !wait ? CLOCK_STEP_MS : undefined)
  const question = useQuestion(id, props.onCancel)
  const prompt = phase === 'connecting' ? question.prompt : undefined
  const isUp = skippable || phase === 'ready'
  const told = skippable ? alreadyUp(progress) : progress
  const failure = connectFailureView(progress)
  const slowHint = isUp ? undefined : connectSlowHint(progress, now)
  const asker = connectAsker(progress)
  const speaker = connectSpeaker(progress)
  const anchorAt = (stop: number) => (layout === 'row' && stop > 0 ? stop / (waypoints.length - 1) : undefined)
  const failedHop = progress.failure?.hop
  const showsList = hasRoomForList && !speaker && !question.prompt && progress.stages.length > 1

  const promptId = prompt?.promptId
  // What was typed ahead goes on after a pause. It is not the answer, so a click or the question's key has to come first.
  const isTypedAhead = useRef(false)
  const noteTypedAhead = useEffectEvent(() => {
    // After a lost connection, it began in the old session.
    const since = isAutomaticReconnect(progress) ? 0 : progress.startedAt
    isTypedAhead.current = promptId !== undefined && isTypedSince(since)
  })
  useLayoutEffect(() => noteTypedAhead(), [active, promptId])
  const takesKeys = focusBehind === undefined || promptId !== undefined || phase === 'failed'
  const focusHome = useEffectEvent((isAsking: boolean) =>
    takeFocus(root.current!, {
      isAsking,
      isTypedAhead: isTypedAhead.current,
      focusBehind: takesKeys ? undefined : focusBehind,
    }),
  )
  useLayoutEffect(() => {
    if (active && !question.isConfirming) focusHome(promptId !== undefined)
  }, [active, promptId, question.isConfirming])
  // The focused button has disappeared, or the terminal behind the view no longer takes the keys.
  useLayoutEffect(() => {
    if (active) focusHome(false)
  }, [active, phase, isUp])
  // Escape in what is behind the view means the connection, too.
  const cancelFromBehind = useEffectEvent((event: globalThis.KeyboardEvent) => {
    const isHere = root.current!.contains(event.target as Node)
    if (takesKeys || isHere || event.key !== 'Escape' || !isTrying || isAutomaticReconnect(progress)) return
    event.preventDefault()
    event.stopPropagation()
    question.requestCancel()
  })
  useEffect(() => {
    const pane = root.current!.parentElement!
    const onKeyDownBehind = (event: globalThis.KeyboardEvent) => cancelFromBehind(event)
    pane.addEventListener('keydown', onKeyDownBehind, true)
    return () => pane.removeEventListener('keydown', onKeyDownBehind, true)
  }, [])

  function onKeyDown(event: KeyboardEvent<HTMLElement>): void {
    const { key, ctrlKey, metaKey, altKey, target, currentTarget } = event
    const isRestOfLine = prompt && isTypedAhead.current && target === currentTarget
    if (!dropTypedTab(event) && NOT_TYPED.includes(key) && !(isRestOfLine && key === 'Tab')) return
    // React also passes on events of a field's help, although it is in a portal elsewhere.
    if (!(target instanceof Node && currentTarget.contains(target))) return
    if (skippable) {
      if (ctrlKey || metaKey || altKey) return
      take(event)
      if (!onType?.(event)) onSkip()
    } else if (key === 'Escape' && isTrying) {
      if (event.defaultPrevented || isEscapeTaken(event.nativeEvent)) return
      take(event)
      if (question.isConfirming) question.keepGoing()
      // It was typed for a program in the old session.
      else if (!isAutomaticReconnect(progress)) question.requestCancel()
    } else if (target === currentTarget && phase === 'connecting') {
      if (isRestOfLine) take(event)
      else if (prompt) typeIntoField(event)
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
      data-takes-keys={(takesKeys && !isUp) || undefined}
      style={{ transitionDuration: motion && `${motion.leaveMs}ms` }}
      className="connect-view"
      onKeyDown={onKeyDown}
      onClick={() => (skippable ? onSkip() : (isTypedAhead.current = false))}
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
              isInFocusedPane={active}
              onDirty={question.setDirty}
              onCancel={question.requestCancel}
            />
          </Card>
        )}
        {phase === 'failed' && failure ? (
          <FailureCard
            // The list shows the step that failed.
            failure={showsList ? { ...failure, at: undefined } : failure}
            anchor={anchorAt(waypoints.findIndex(({ hop }) => hop !== undefined && hop === failedHop))}
          />
        ) : (
          <TextBlock progress={told} now={now} isUp={skippable} isHidden={prompt !== undefined} />
        )}
        {phase === 'retrying' && failure && (failure.reason || failure.at) && (
          <Card tone="danger">
            <Reason failure={failure} />
          </Card>
        )}
        {speaker && (
          <Card tone="warning">
            <OutsideText from={formatConnectText(speaker)}>{progress.said!.text}</OutsideText>
          </Card>
        )}
        {showsList && <StageList progress={told} now={now} />}
        {slowHint && <p className="text-balance text-muted">{formatConnectText(slowHint)}</p>}
        {question.isConfirming && <StopConfirmation onKeep={question.keepGoing} onStop={question.cancel} />}
        {isUp ? (
          <p className="connect-skip">{skippable && t('pace.skipKey')}</p>
        ) : (
          <Controls
            {...props}
            size={compact ? 'sm' : 'md'}
            failure={failure}
            isAsking={prompt !== undefined}
            otherWays={prompt && isPasswordRefused(prompt) && asker?.stop === waypoints.length - 1 ? OTHER_LOGINS : []}
          />
        )}
      </div>
    </section>
  )
}

interface FocusWishes {
  isAsking: boolean
  isTypedAhead: boolean
  focusBehind: (() => void) | undefined
}

/** The first field of a question gets the focus, unless somebody typed ahead: then the view does, and never a button. */
function takeFocus(root: HTMLElement, { isAsking, isTypedAhead, focusBehind }: FocusWishes): void {
  const focused = document.activeElement
  const isCovered = overlayOpen() && !root.closest('[role="dialog"]')
  const isBusyElsewhere = isCovered || (isEditable(focused) && !root.parentElement?.contains(focused))
  const isOnControl = focused !== root && root.contains(focused)
  if (isBusyElsewhere || (!isAsking && isOnControl)) return
  const answer = isAsking && !isTypedAhead ? firstField(root) : undefined
  if (answer) answer.focus()
  else if (focusBehind) focusBehind()
  else root.focus()
}

function take(event: KeyboardEvent): void {
  event.preventDefault()
  event.stopPropagation()
}

function StopConfirmation({ onKeep, onStop }: { onKeep: () => void; onStop: () => void }) {
  const { t } = useTranslation('connect')
  return (
    <Card tone="danger" role="alertdialog" aria-label={t('cancel.confirmTitle')}>
      <div className="flex flex-wrap items-center justify-end gap-2">
        <div className="grow">
          <p className="font-semibold">{t('cancel.confirmTitle')}</p>
          <p className="text-sm text-muted">{t('cancel.confirmBody')}</p>
        </div>
        <Button size="sm" autoFocus onClick={onKeep}>
          {t('cancel.confirmKeep')}
        </Button>
        <Button size="sm" variant="danger" onClick={onStop}>
          {t('cancel.confirmStop')}
        </Button>
      </div>
    </Card>
  )
}

/** The question that a connection shows in the view, and how to cancel the connection without losing a typed answer. */
function useQuestion(progressId: string, onCancel: () => void) {
  const prompt = usePromptsStore(({ queue }) =>
    queue.find((queued) => promptProgressId(queued) === progressId && CONNECT_PROMPT_KINDS.has(queued.kind)),
  )
  // Stored with the question's id, so that the next question starts empty.
  const [typed, setTyped] = useState<{ promptId?: string; isConfirming: boolean }>()
  const isDirty = prompt !== undefined && typed?.promptId === prompt.promptId
  const isConfirming = isDirty && typed.isConfirming
  const mark = (isConfirming: boolean) => setTyped({ promptId: prompt?.promptId, isConfirming })

  function cancel(): void {
    if (prompt) usePromptsStore.getState().dismiss(prompt.promptId)
    onCancel()
  }

  return {
    prompt,
    isConfirming,
    cancel,
    requestCancel: () => (isDirty && !isConfirming ? mark(true) : cancel()),
    keepGoing: () => mark(false),
    setDirty: (isTyped: boolean) => (isTyped ? mark(isConfirming) : setTyped(undefined)),
  }
}

interface Size {
  width: number
  height: number
}

/** The layout for a view of this size. `room` must match the column width in connect.css. */
function layoutOf({ width, height }: Size, stops: number, variant: 'page' | 'overlay') {
  const compact = width < COMPACT_BELOW.width || height < COMPACT_BELOW.height
  const pane = width - (variant === 'overlay' ? 1.5 : 0)
  const room = Math.min(pane, Math.max(0.6 * pane, COLUMN_REM.min), COLUMN_REM.max) - (compact ? 1.5 : 3)
  const layout = room >= stops * ROW_REM_PER_STOP ? 'row' : 'column'
  return { compact, layout, hasRoomForList: !compact && height >= LIST_FROM_REM } as const
}

/** Measured before the first paint, and again at every change. */
function useSizeRem(element: RefObject<HTMLElement | null>): Size {
  const [size, setSize] = useState<Size>({ width: COLUMN_REM.max, height: LIST_FROM_REM })
  useLayoutEffect(() => {
    const box = element.current!
    function measure(): void {
      const rem = parseFloat(getComputedStyle(document.documentElement).fontSize)
      if (box.offsetWidth > 0) setSize({ width: box.offsetWidth / rem, height: box.offsetHeight / rem })
    }
    measure()
    const observer = new ResizeObserver(measure)
    observer.observe(box)
    return () => observer.disconnect()
  }, [element])
  return size
}
