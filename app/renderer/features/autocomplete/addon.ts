/*
 * Connects a terminal to its `Completer`, which gets the pane's input, output and prompt marks. A
 * key goes to `takesKey`, which reads what is shown, has `actionOf` choose an action and carries
 * it out; the result tells whether the key is used up. The completers are kept by pane id, so that
 * the popup can reach them, too.
 */
import { handleInput } from '../../workspace/runtime/input.ts'
import type { TerminalAddon } from '../../workspace/runtime/runtimes.ts'
import { useWorkspaceStatus } from '../../workspace/status.ts'
import { Completer } from './completer.ts'
import { type Suggestion, change, close, suggestionsOf } from './state.ts'
import { isCompletingWord } from './tab-key.ts'

/** After Escape, these repeat the last word of the line before, or erase one. Nobody goes on with a word in this way. */
const META_KEYS = ['.', '_', 'Backspace']
const META_MS = 500

const PASS: KeyAction = { type: 'pass' }

/** By pane id. */
export const completers = new Map<string, Completer>()

export const autocompleteAddon: TerminalAddon = {
  // After the add-ons that answer the terminal's own questions.
  order: 30,
  attach(runtime) {
    const { paneId } = runtime
    const completer = new Completer(runtime)
    completers.set(paneId, completer)
    const unsubscribe = useWorkspaceStatus.subscribe(({ panes }, before) => {
      const state = panes[paneId]?.state
      // The store reports changes of all panes, so only a changed state of this one starts the
      // completer over.
      if (state !== before.panes[paneId]?.state) completer.startOver()
    })
    // Makes the time since the last Escape infinite, so that no key seems to follow one.
    let escapedAt = -Infinity
    return {
      onKey(event) {
        // Typing `_` may press Shift first, which must not reset `escapedAt`.
        if (event.key === 'Shift') return false
        // The shell gets the Escape that has closed the suggestions if it belongs to this key.
        if (META_KEYS.includes(event.key) && event.timeStamp - escapedAt < META_MS) handleInput(paneId, '\x1b')
        const isTaken = takesKey(paneId, completer, event)
        // An Escape that was not taken is not remembered, because the terminal gets it anyway and
        // would otherwise receive it twice.
        escapedAt = isTaken && event.key === 'Escape' ? event.timeStamp : -Infinity
        return isTaken
      },
      onInput: (text) => completer.onInput(text),
      onOutput: () => completer.onOutput(),
      onPromptMark: (kind) => completer.onPromptMark(kind),
      dispose() {
        unsubscribe()
        completer.dispose()
        completers.delete(paneId)
      },
    }
  },
}

export const acceptSuggestion = (paneId: string, item: Suggestion): void => completers.get(paneId)?.accept(item)

/** Removes a command from the history. */
export const removeSuggestion = (paneId: string, item: Suggestion): void => completers.get(paneId)?.remove(item)

function takesKey(paneId: string, completer: Completer, event: KeyboardEvent): boolean {
  const shown = suggestionsOf(paneId)
  // Shift is not in this list, as Shift+Delete is handled below.
  if (!shown || isCompletingWord(paneId) || event.ctrlKey || event.metaKey || event.altKey || event.isComposing)
    return false
  const { items, index, ghost, hasViKeys } = shown
  const selected = items[index]
  if (event.key === 'Delete' && event.shiftKey && selected?.kind === 'history') {
    completer.remove(selected)
    return true
  }
  const action = actionOf(event.key, { count: items.length, index, hasGhost: ghost !== null, hasViKeys })
  switch (action.type) {
    case 'pass':
      return false
    case 'move':
      change(paneId, { index: action.index })
      return true
    case 'accept': {
      const item = items[action.index]
      // An item that no longer fits leaves the key to the terminal.
      if (!item || !completer.fits(item)) return false
      completer.accept(item)
      return true
    }
    case 'ghost':
      completer.acceptGhost()
      return true
    case 'dismiss':
      if (action.isTaken) completer.dismiss()
      else close(paneId)
      return action.isTaken
  }
}

interface PopoverState {
  count: number
  /** The selected item; -1 for none. */
  index: number
  hasGhost: boolean
  hasViKeys: boolean
}

type KeyAction =
  | { type: 'pass' }
  | { type: 'move' | 'accept'; index: number }
  | { type: 'ghost' }
  /** Unless `isTaken`, the terminal gets the key, too. */
  | { type: 'dismiss'; isTaken: boolean }

/**
 * Only decides and changes nothing; the caller acts on the result.
 */
function actionOf(key: string, { count, index, hasGhost, hasViKeys }: PopoverState): KeyAction {
  if (count === 0 && !hasGhost) return PASS
  const isSelected = index >= 0
  switch (key) {
    case 'ArrowRight':
    case 'End':
      return hasGhost ? { type: 'ghost' } : PASS
    case 'ArrowDown':
      // Wraps around: with 3 items, -1 leads to 0 and 2 leads back to 0.
      return count > 0 ? { type: 'move', index: (index + 1) % count } : PASS
    case 'ArrowUp':
      // From the first item this gives -1, which clears the selection. The next ArrowUp then goes
      // to the terminal.
      return isSelected ? { type: 'move', index: index - 1 } : PASS
    case 'Tab':
      return isSelected ? { type: 'accept', index } : PASS
    case 'Enter':
      // Without a selection, Enter closes the suggestions and still reaches the terminal.
      return isSelected ? { type: 'accept', index } : { type: 'dismiss', isTaken: false }
    case 'Escape':
      return { type: 'dismiss', isTaken: !hasViKeys }
    default:
      return PASS
  }
}
