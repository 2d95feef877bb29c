/*
 * Draws the buttons and the top resize strips of a window without a system frame, and turns their
 * use into messages to the main process. A button sends one action per click. A grip sends
 * `start`, then `move` and finally `end`, with the distance measured so far. The ref in `Grip`
 * holds the running drag, and its being set is what tells the handlers that one is running.
 */
import { type PointerEvent, useRef } from 'react'
import { useTranslation } from 'react-i18next'
import type { WindowControlAction, WindowResizeDrag } from '#contract/ipc/views/window'
import { invoke } from '../bridge.ts'
import { cn } from '../kit/cn.ts'
import { type Icon, WindowCloseIcon, WindowMaximizeIcon, WindowMinimizeIcon, WindowRestoreIcon } from '../kit/icons.tsx'
import { ignoreFailure } from '../state/subscriptions.ts'
import { type ControlsSide, useWindowState, windowControl } from './chrome.ts'

type Edge = WindowResizeDrag['edge']

/**
 * The middle strip is inset by 3 on both sides, the width of a corner, so the three never overlap.
 */
const GRIPS: [Edge, string][] = [
  ['top-left', 'left-0 w-3 cursor-nwse-resize'],
  ['top', 'inset-x-3 cursor-ns-resize'],
  ['top-right', 'right-0 w-3 cursor-nesw-resize'],
]

/** The buttons of a window without a frame. Close is the outermost on either side. */
export function WindowControls({ side }: { side: ControlsSide }) {
  const { t } = useTranslation()
  const { maximized, fullscreen } = useWindowState()
  // Full screen goes before maximised: a window that is both offers to leave full screen.
  const sizeLabel = t(fullscreen ? 'titleBar.exitFullScreen' : maximized ? 'titleBar.restore' : 'titleBar.maximize')
  const sizeIcon = maximized || fullscreen ? WindowRestoreIcon : WindowMaximizeIcon
  const buttons = [
    !fullscreen && (
      <WindowButton key="min" action="minimize" label={t('titleBar.minimize')} icon={WindowMinimizeIcon} />
    ),
    <WindowButton key="max" action="toggleMaximize" label={sizeLabel} icon={sizeIcon} />,
    <WindowButton key="close" action="close" label={t('titleBar.close')} icon={WindowCloseIcon} />,
  ]
  return (
    <div
      role="group"
      aria-label={t('titleBar.windowControls')}
      className="relative z-1 flex h-full shrink-0 transition-opacity in-data-dimmed:opacity-60"
    >
      {side === 'left' ? buttons.toReversed() : buttons}
    </div>
  )
}

function WindowButton({ action, label, icon: Picture }: { action: WindowControlAction; label: string; icon: Icon }) {
  return (
    <button
      type="button"
      aria-label={label}
      title={label}
      // Keeps the focus, so that the person can go on typing after maximising.
      onMouseDown={(event) => event.preventDefault()}
      onClick={() => windowControl(action)}
      className={cn(
        'flex h-full w-12 items-center justify-center text-muted -outline-offset-2',
        action === 'close'
          ? 'hover:bg-danger hover:text-on-primary'
          : 'hover:bg-hover hover:text-text active:bg-pressed',
      )}
    >
      <Picture />
    </button>
  )
}

export function TopResizeGrips() {
  return GRIPS.map(([edge, className]) => <Grip key={edge} edge={edge} className={className} />)
}

/** Each message has the distance from the start of the drag, so at most one a frame is enough. */
function Grip({ edge, className }: { edge: Edge; className: string }) {
  // A ref, because a drag changes nothing that is drawn. `frame` is set only while an animation
  // frame is waiting.
  const drag = useRef<{ x: number; y: number; dx: number; dy: number; frame?: number }>(undefined)

  // Needs a running drag, so `end` reports before it clears the ref.
  function report(phase: WindowResizeDrag['phase']): void {
    const { dx, dy } = drag.current!
    ignoreFailure(invoke('window.resizeDrag', { edge, phase, dx, dy }))
  }

  function start(event: PointerEvent): void {
    if (event.button !== 0) return
    event.preventDefault()
    // The strip is very thin. With the capture, moves still arrive here after the pointer has left
    // it.
    event.currentTarget.setPointerCapture(event.pointerId)
    // Screen coordinates, because dragging the top edge can move the page under the pointer. From
    // y 100 to y 80 gives a `dy` of -20.
    drag.current = { x: event.screenX, y: event.screenY, dx: 0, dy: 0 }
    report('start')
  }

  function track({ screenX, screenY }: PointerEvent): void {
    if (!drag.current) return
    drag.current.dx = Math.round(screenX - drag.current.x)
    drag.current.dy = Math.round(screenY - drag.current.y)
  }

  function move(event: PointerEvent): void {
    const current = drag.current
    // A move without the primary button means that the release was missed, so the drag ends here.
    if (!current || (event.buttons & 1) === 0) return end()
    track(event)
    // Moves to `dx` 4, 9 and 15 within one frame send a single message with 15, as the callback
    // reads the ref when it runs.
    current.frame ??= requestAnimationFrame(() => {
      current.frame = undefined
      report('move')
    })
  }

  // Takes the last position first, so that `end` carries the final distance even if no frame has
  // sent it.
  function release(event: PointerEvent): void {
    track(event)
    end()
  }

  // Several events can end the same drag; the first clears the ref and the others do nothing. A
  // waiting frame is cancelled, since it would read the cleared ref.
  function end(): void {
    if (!drag.current) return
    if (drag.current.frame !== undefined) cancelAnimationFrame(drag.current.frame)
    report('end')
    drag.current = undefined
  }

  return (
    <div
      data-grip={edge}
      className={cn('absolute top-0 z-chrome h-1 touch-none', className)}
      onPointerDown={start}
      onPointerMove={move}
      onPointerUp={release}
      onPointerCancel={end}
      onLostPointerCapture={end}
    />
  )
}
