/*
 * Shows a terminal shared by someone else, with a bar for its state and control above it and
 * notices laid over it. The share's state comes from the store by shareId, while the terminal
 * object comes from guestTerminalOf and is attached to a plain div that React leaves empty.
 * Requesting or releasing control only sends the request; the bar changes when the store does. The
 * waiting and ended notices exclude each other, because isWaiting is false once the share has
 * ended.
 */
import { type KeyboardEvent, useEffect, useLayoutEffect, useRef } from 'react'
import { useTranslation } from 'react-i18next'
import type { ShareStateView } from '#contract/ipc/views/share'
import { invoke } from '../../bridge.ts'
import type { PaneProps } from '../../frame/registry.ts'
import { Button } from '../../kit/controls/Button.tsx'
import { StateSign } from '../../kit/display/StateDot.tsx'
import { attempt } from '../../kit/layers/toast.ts'
import { isCopyKey } from '../../workspace/runtime/input.ts'
import { requestControl, useShares } from '../../workspace/share/shares.ts'
import { tabs } from '../../workspace/tabs.ts'
import { guestTerminalOf } from './guest-terminals.ts'

/** A terminal that another person shares. */
export function GuestPane({ pane, active }: PaneProps<'share'>) {
  const { paneId, shareId } = pane
  const share = useShares(({ shares }) => shares[shareId])
  const holder = useRef<HTMLDivElement>(null)
  const terminal = guestTerminalOf(pane)
  const close = () => tabs.closePane(paneId)

  // Layout effects run before the ordinary effects below, so attach() has been called by the time
  // they ask for the focus.
  useLayoutEffect(() => terminal?.attach(holder.current!), [terminal])
  useEffect(() => {
    if (active) terminal?.focus()
  }, [terminal, active])
  // The button that asked for control has disappeared, and the focus with it.
  useEffect(() => {
    // The body is the active element when nothing else has the focus. Testing for it avoids taking
    // the focus from a field the person is using. hasControl is a dependency because its change is
    // what removes the button.
    if (active && document.activeElement === document.body) terminal?.focus()
  }, [terminal, active, share?.hasControl])

  // Runs in the capture phase, before the elements inside the holder see the key. For Tab,
  // propagation stops but the default stays, so the browser still moves the focus.
  function onKeyDown(event: KeyboardEvent): void {
    // A terminal without input must not trap the keyboard focus.
    if (event.key === 'Tab' && !share?.hasControl) return event.stopPropagation()
    // Other keys go on to the terminal. A copy key is kept from both the terminal and the browser,
    // and copies the terminal's own selection instead.
    if (!isCopyKey(event)) return
    event.preventDefault()
    event.stopPropagation()
    terminal?.copySelection()
  }

  // Must stay below the hooks, which React needs in the same order at each render.
  if (!share) return null
  return (
    <div className="flex size-full flex-col">
      <GuestBar share={share} onClose={close} />
      <div className="relative min-h-0 flex-1">
        <div
          ref={holder}
          data-terminal-surface={paneId}
          className="absolute inset-0 isolate"
          onKeyDownCapture={onKeyDown}
        />
        {isWaiting(share) && <WaitingNotice />}
        {share.ended && <EndedNotice share={share} onClose={close} />}
      </div>
    </div>
  )
}

function GuestBar({ share, onClose }: { share: ShareStateView; onClose: () => void }) {
  const { t } = useTranslation(['terminal', 'common'])
  const { shareId, hasControl, ended, participants, readOnly, hostLocked } = share
  // While the request is pending in the store, the button stays visible but disabled, with another
  // label.
  const isAsked = useShares(({ asked }) => asked.has(shareId))
  const watching = hostLocked ? 'hostLocked' : 'viewOnly'
  // The order matters: an ended share shows "ended" even if hasControl is still true, and having
  // control outranks hostLocked. The result is also the last part of a translation key, so each
  // value needs its text.
  const state = ended ? 'ended' : hasControl ? 'youHaveControl' : watching
  // The request and release buttons test hasControl in opposite ways, so at most one appears, and
  // neither after the end. A read-only share offers no request.
  return (
    <header className="flex min-h-control shrink-0 flex-wrap items-center gap-x-2 gap-y-1 border-b bg-surface px-2.5 py-1 text-sm">
      <StateSign tone={ended ? 'off' : isWaiting(share) ? 'busy' : 'on'} />
      <span className="font-medium">{t('share.guestTitle')}</span>
      <span role="status">{t(`share.${state}`)}</span>
      {!ended && participants.length > 0 && (
        <span className="truncate text-muted">· {t('share.watching', { count: participants.length })}</span>
      )}
      <span className="ml-auto flex gap-1.5">
        {!ended && !hasControl && !readOnly && !isWaiting(share) && (
          <Button size="sm" disabled={isAsked} onClick={() => void attempt(() => requestControl(shareId))}>
            {t(isAsked ? 'share.requested' : 'share.requestControl')}
          </Button>
        )}
        {!ended && hasControl && (
          <Button size="sm" onClick={() => void attempt(() => invoke('share.releaseControl', { shareId }))}>
            {t('share.releaseControl')}
          </Button>
        )}
        <Button size="sm" variant="ghost" onClick={onClose}>
          {t(ended ? 'common:actions.close' : 'share.leave')}
        </Button>
      </span>
    </header>
  )
}

/** Until the host has admitted this guest, nothing is sent or received. */
const isWaiting = ({ ended, participants, controller }: ShareStateView): boolean =>
  !ended && participants.length === 0 && controller === ''

/**
 * Ignores the pointer, so clicks reach the terminal beneath. EndedNotice does take them, because
 * its button must work and it covers a terminal that is finished.
 */
function WaitingNotice() {
  const { t } = useTranslation('terminal')
  return (
    <div className="pointer-events-none absolute inset-0 flex items-center justify-center p-4">
      <p role="status" className="rounded-lg border bg-surface px-4 py-3 text-center shadow-floating">
        {t('share.waitingForHost')}
      </p>
    </div>
  )
}

function EndedNotice({ share, onClose }: { share: ShareStateView; onClose: () => void }) {
  const { t } = useTranslation(['terminal', 'common'])
  // If several flags are set, expired wins over lost. The value builds two keys, such as
  // "share.lostTitle" and "share.lostBody", so a new one needs both texts.
  const end = share.expired ? 'expired' : share.lost ? 'lost' : 'ended'
  return (
    <div className="absolute inset-0 flex items-center justify-center bg-overlay p-4">
      <div className="flex max-w-md flex-col items-center gap-1.5 rounded-xl border bg-surface p-5 text-center shadow-dialog">
        <h2 className="text-lg font-semibold">{t(`share.${end}Title`)}</h2>
        <p className="text-muted">{t(`share.${end}Body`)}</p>
        <Button variant="primary" className="mt-3" onClick={onClose}>
          {t('common:actions.close')}
        </Button>
      </div>
    </div>
  )
}
