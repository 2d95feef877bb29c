/*
 * Offers to fill in a saved password while the program in a terminal pane waits for input. The
 * addon watches the pane's status and keeps one entry per pane in a shared store, which goes from
 * "checking" to "shown" and, with the arrow keys, to "selected" and back. The component draws a
 * popup from that entry, and a key or a click accepts it. Accepting sends the session id alone to
 * the main process. Input to the terminal withdraws the entry, and an answer is shown only if the
 * entry is still "checking" when it arrives.
 */
import { KeyRound } from 'lucide-react'
import { type MouseEvent, useLayoutEffect, useRef } from 'react'
import { useTranslation } from 'react-i18next'
import { create } from 'zustand'
import { invoke, send } from '../../bridge.ts'
import type { PaneSlotProps } from '../../frame/registry.ts'
import { icon } from '../../kit/icons.tsx'
import { currentSettings, useSetting } from '../../state/settings.ts'
import { ignoreFailure } from '../../state/subscriptions.ts'
import { without } from '../../state/without.ts'
import { type TerminalPane, hostIdOf } from '../../workspace/panes.ts'
import { type TerminalAddon, focusTerminal, runtimes, sessionOfPane } from '../../workspace/runtime/runtimes.ts'
import { useWorkspaceStatus } from '../../workspace/status.ts'
import { tabOps } from '../../workspace/tab-ops.ts'
import { tabs } from '../../workspace/tabs.ts'

const PasswordIcon = icon(KeyRound)

/** Space between a popup and the edge of its pane, in pixels. */
const MARGIN = 4

/** "checking" while the main process looks for a saved password. */
type Offer = 'checking' | 'shown' | 'selected'

/** By pane id. The password itself never reaches the window. */
const usePasswordOffers = create<{ offers: Record<string, Offer> }>(() => ({ offers: {} }))

export const savedPasswordAddon: TerminalAddon = {
  order: 20,
  attach({ paneId }) {
    const unsubscribe = useWorkspaceStatus.subscribe(({ panes }, before) => {
      const isAwaiting = panes[paneId]?.awaitingInput
      // The store reports changes of all panes, so this lets through only a change of this pane's
      // own flag. Without it, an unrelated status change would ask again and put a selected offer
      // back to "checking".
      if (isAwaiting === before.panes[paneId]?.awaitingInput) return
      // If this fails, the person types the password.
      if (isAwaiting) ignoreFailure(offerPassword(paneId))
      else withdraw(paneId)
    })
    return {
      onKey: (event) => takesKey(paneId, event),
      onInput: () => withdraw(paneId),
      // Unsubscribes first, so that no status change can create an entry after the last one is
      // withdrawn. A request still under way then finds no "checking" entry and shows nothing.
      dispose() {
        unsubscribe()
        withdraw(paneId)
      },
    }
  },
}

export function PasswordOffer({ pane }: PaneSlotProps) {
  const offer = usePasswordOffers(({ offers }) => offers[pane.paneId])
  return offer && offer !== 'checking' && <Popup pane={pane} isSelected={offer === 'selected'} />
}

function Popup({ pane: { paneId, title }, isSelected }: { pane: TerminalPane; isSelected: boolean }) {
  const { t } = useTranslation('terminal')
  // Matches the rule in takesKey: with the setting "shell", Tab belongs to the shell until the row
  // is selected, so the hint changes on selection.
  const isForShell = useSetting('autocompleteTab') === 'shell' && !isSelected
  const popup = useRef<HTMLDivElement>(null)
  // A layout effect places the popup before the browser paints, so it is not seen at a wrong
  // position first. The function that followCursor returns serves as the cleanup.
  useLayoutEffect(() => followCursor(paneId, popup.current!), [paneId])

  function accept(event: MouseEvent): void {
    // Keeps the focus in the terminal.
    event.preventDefault()
    // Only the main button accepts. The default is prevented for the other buttons too.
    if (event.button === 0) acceptOffer(paneId)
  }

  return (
    <div
      ref={popup}
      className="absolute w-max max-w-[min(28rem,100%-0.5rem)] rounded-lg border bg-raised p-1 shadow-floating"
    >
      <div role="listbox" aria-label={t('autocomplete.label')} aria-live="polite">
        <div
          role="option"
          aria-selected={isSelected}
          onMouseDown={accept}
          className="flex h-control-sm items-center gap-2 rounded-md px-2 hover:bg-hover aria-selected:bg-primary-surface aria-selected:text-primary"
        >
          <PasswordIcon className="size-3.5" />
          <span className="whitespace-nowrap">{t('autocomplete.savedPassword')}</span>
          <span className="truncate text-sm text-muted">{title}</span>
        </div>
      </div>
      <p className="truncate px-2 pt-1 text-xs text-subtle">
        {t(isForShell ? 'autocomplete.hintShell' : 'autocomplete.hint')}
      </p>
    </div>
  )
}

/** The main process types the password, without Enter. */
function acceptOffer(paneId: string): void {
  const sessionId = sessionOfPane(paneId)
  // Withdrawn before anything is sent, so that a second key press finds no offer and the password
  // is not requested twice.
  withdraw(paneId)
  if (sessionId) send('session.typeSavedPassword', { sessionId })
  focusTerminal(paneId)
}

/**
 * Asks only for a pane with a host and a session, with autocomplete on, and visible at this
 * moment. A pane that becomes visible later is not asked about until its program waits for input
 * again.
 */
async function offerPassword(paneId: string): Promise<void> {
  const pane = tabs.getPane(paneId)
  const sessionId = pane && hostIdOf(pane) ? sessionOfPane(paneId) : null
  if (!sessionId || !currentSettings().autocomplete || !tabOps.isPaneVisible(paneId)) return
  setOffer(paneId, 'checking')
  const { isWanted } = await invoke('session.savedPassword', { sessionId })
  // The person may have typed during the request, which removes the entry; this check keeps a late
  // answer from bringing the popup back. If no password is wanted, the entry stays at "checking",
  // which draws nothing and takes no keys.
  if (isWanted && offerOf(paneId) === 'checking') setOffer(paneId, 'shown')
}

/**
 * Returns true if the key was used for the offer, and false if it should go on to the terminal.
 * Enter on an offer that is only "shown" is not taken: it reaches the program, and that input
 * withdraws the offer. After ArrowDown the same key accepts.
 */
function takesKey(paneId: string, { key, ctrlKey, altKey, metaKey, isComposing }: KeyboardEvent): boolean {
  const offer = offerOf(paneId)
  if (!offer || offer === 'checking' || ctrlKey || altKey || metaKey || isComposing) return false
  const isSelected = offer === 'selected'
  if (key === 'Escape') withdraw(paneId)
  else if (key === 'ArrowDown') setOffer(paneId, 'selected')
  else if (key === 'ArrowUp' && isSelected) setOffer(paneId, 'shown')
  else if (key === 'Enter' && isSelected) acceptOffer(paneId)
  else if (key === 'Tab' && (isSelected || currentSettings().autocompleteTab !== 'shell')) acceptOffer(paneId)
  else return false
  return true
}

const offerOf = (paneId: string): Offer | undefined => usePasswordOffers.getState().offers[paneId]

function setOffer(paneId: string, offer: Offer): void {
  usePasswordOffers.setState(({ offers }) => ({ offers: { ...offers, [paneId]: offer } }))
}

function withdraw(paneId: string): void {
  // Runs on each input, so it leaves the store alone when there is no entry and spares its
  // subscribers a needless update.
  if (offerOf(paneId)) usePasswordOffers.setState(({ offers }) => ({ offers: without(offers, paneId) }))
}

/**
 * Keeps an overlay of the pane below the cursor, or above it if there is no room. Returns the function that stops it.
 */
function followCursor(paneId: string, popup: HTMLElement): () => void {
  const runtime = runtimes.get(paneId)
  if (!runtime) return () => {}
  const { el, ctl } = runtime

  function place(): void {
    // Read anew on each call, because a resize changes the columns and rows and scrolling changes
    // the viewport.
    const { buffer, cols, rows } = ctl.raw
    const { cursorX, cursorY, baseY, viewportY } = buffer.active
    const pane = el.getBoundingClientRect()
    const grid = el.querySelector('.xterm-screen')!.getBoundingClientRect()
    // With a grid 480 pixels high and 24 rows, a row is 20 pixels. A cursor in row 5 gives a top
    // of 100 if grid and pane start together; scrolled back by 30 lines, 5 + 30 is limited to row
    // 23, which gives 460.
    const rowHeight = grid.height / rows
    // If the cursor is scrolled out of view, the overlay stays at the last row.
    const top = grid.top - pane.top + Math.min(cursorY + baseY - viewportY, rows - 1) * rowHeight
    const left = grid.left - pane.left + (cursorX * grid.width) / cols
    // In a pane 480 pixels high, a popup of 60 at top 460 would need 460 + 20 + 60 + 4 = 544, so
    // it goes above the cursor, at 400.
    const fitsBelow = top + rowHeight + popup.offsetHeight + MARGIN <= pane.height
    popup.style.left = `${Math.max(MARGIN, Math.min(left, pane.width - popup.offsetWidth - MARGIN))}px`
    popup.style.top = `${fitsBelow ? top + rowHeight : Math.max(0, top - popup.offsetHeight)}px`
  }

  // Needed once by hand, because onRender reports only later draws and an idle terminal may not
  // draw for a while.
  place()
  const subscription = ctl.raw.onRender(place)
  return () => subscription.dispose()
}
