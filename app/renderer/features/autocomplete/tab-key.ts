import { currentSettings } from '../../state/settings.ts'
import { handleInput, inputTargets } from '../../workspace/runtime/input.ts'
import type { InputOrigin, TerminalAddon } from '../../workspace/runtime/runtimes.ts'
import type { Completer } from './completer.ts'

/** What was typed after Tab, by pane id. */
const held = new Map<string, { text: string; origin: InputOrigin }[]>()

/** Whether Tab is being answered, so that every further key has to wait. */
export const isCompletingWord = (paneId: string): boolean => held.has(paneId)

/**
 * Answers Tab. What it inserts must not depend on how quickly the suggestions come, so the keys after it wait for them,
 * as they do in a shell.
 */
export function tabKeyAddon(completerOf: (paneId: string) => Completer | undefined): TerminalAddon {
  return {
    // Before all add-ons that follow what is typed.
    order: 1,
    attach: ({ paneId }) => ({
      onInput(text, origin) {
        if (origin === 'inserted') return false
        const keys = held.get(paneId)
        if (keys) return keys.push({ text, origin }) > 0
        const completer = text === '\t' && isForSuggestions(paneId) ? completerOf(paneId) : undefined
        if (!completer?.isFollowing) return false
        held.set(paneId, [])
        void completer.completeWord().then((isCompleted) => release(paneId, isCompleted))
        return true
      },
      dispose: () => void held.delete(paneId),
    }),
  }
}

/** Each of several shells has other files. */
const isForSuggestions = (paneId: string): boolean =>
  currentSettings().autocompleteTab === 'suggestions' && inputTargets(paneId).sessionIds.length === 1

function release(paneId: string, isCompleted: boolean): void {
  const keys = held.get(paneId)
  held.delete(paneId)
  if (!keys) return
  if (!isCompleted) handleInput(paneId, '\t', 'inserted')
  // Another Tab among them makes the rest wait again.
  for (const { text, origin } of keys) handleInput(paneId, text, origin)
}
