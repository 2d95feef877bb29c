/*
 * Keeps the state of the offer for each pane, separate from any drawing. A change in the pane's
 * status starts or withdraws an offer, keys move it between "shown" and "selected", and input to
 * the terminal removes it. A component can read the exported store and call acceptOffer for a
 * click, which takes the same path as the keys.
 */
import { create } from 'zustand'
import { invoke, send } from '../../bridge.ts'
import { currentSettings } from '../../state/settings.ts'
import { ignoreFailure } from '../../state/subscriptions.ts'
import { without } from '../../state/without.ts'
import { hostIdOf } from '../../workspace/panes.ts'
import { type TerminalAddon, focusTerminal, sessionOfPane } from '../../workspace/runtime/runtimes.ts'
import { useWorkspaceStatus } from '../../workspace/status.ts'
import { tabOps } from '../../workspace/tab-ops.ts'
import { tabs } from '../../workspace/tabs.ts'

/** "checking" while the main process looks for a saved password. */
type Offer = 'checking' | 'shown' | 'selected'

/** By pane id. The password itself never reaches the window. */
export const usePasswordOffers = create<{ offers: Record<string, Offer> }>(() => ({ offers: {} }))

export const savedPasswordAddon: TerminalAddon = {
  order: 20,
  attach({ paneId }) {
    const unsubscribe = useWorkspaceStatus.subscribe(({ panes }, before) => {
      const isAwaiting = panes[paneId]?.awaitingInput
      // Compares with the state before, since the store also reports changes of other panes.
      if (isAwaiting === before.panes[paneId]?.awaitingInput) return
      // If this fails, the person types the password.
      if (isAwaiting) ignoreFailure(offerPassword(paneId))
      else withdraw(paneId)
    })
    return {
      onKey: (event) => takesKey(paneId, event),
      onInput: () => withdraw(paneId),
      dispose() {
        // The subscription ends before the entry is removed, so nothing can add it again.
        unsubscribe()
        withdraw(paneId)
      },
    }
  },
}

/** The main process types the password, without Enter. */
export function acceptOffer(paneId: string): void {
  const sessionId = sessionOfPane(paneId)
  withdraw(paneId)
  if (sessionId) send('session.typeSavedPassword', { sessionId })
  focusTerminal(paneId)
}

async function offerPassword(paneId: string): Promise<void> {
  const pane = tabs.getPane(paneId)
  const hostId = pane && hostIdOf(pane)
  if (!hostId || !currentSettings().autocomplete || !tabOps.isPaneVisible(paneId)) return
  // Marks the request as open. Input during the wait deletes this mark, and the check after the
  // answer then fails.
  setOffer(paneId, 'checking')
  const { effectivePassword } = await invoke('hosts.resolve', { hostId })
  if (effectivePassword.value && offerOf(paneId) === 'checking') setOffer(paneId, 'shown')
}

function takesKey(paneId: string, { key, ctrlKey, altKey, metaKey, isComposing }: KeyboardEvent): boolean {
  const offer = offerOf(paneId)
  // While "checking" there is nothing on screen to act on, so keys pass. So do shortcuts with
  // Ctrl, Alt or Meta and the keys of an input method that is composing.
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
  // Builds a new record instead of changing the old one, so that a subscriber can compare the
  // state before and after.
  usePasswordOffers.setState(({ offers }) => ({ offers: { ...offers, [paneId]: offer } }))
}

function withdraw(paneId: string): void {
  if (offerOf(paneId)) usePasswordOffers.setState(({ offers }) => ({ offers: without(offers, paneId) }))
}
