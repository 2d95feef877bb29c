/**
 * Decides what a key means for the suggestions without changing them: the caller passes in the
 * current state and carries out the returned action. With neither items nor a ghost, every key
 * passes.
 */
export interface PopoverState {
  count: number
  /** The selected item; -1 for none. */
  index: number
  hasGhost: boolean
  /** Where Tab goes while nothing is selected. */
  tab: 'suggestions' | 'shell'
}

export type KeyAction =
  | { type: 'pass' }
  | { type: 'move' | 'accept'; index: number }
  | { type: 'ghost' }
  /** Unless `isTaken`, the terminal gets the key, too. */
  | { type: 'dismiss'; isTaken: boolean }

const PASS: KeyAction = { type: 'pass' }

export function actionOf(key: string, { count, index, hasGhost, tab }: PopoverState): KeyAction {
  if (count === 0 && !hasGhost) return PASS
  const isSelected = index >= 0
  switch (key) {
    case 'ArrowRight':
    case 'End':
      return hasGhost ? { type: 'ghost' } : PASS
    case 'ArrowDown':
      // From -1 this gives 0; with 3 items, index 2 wraps to 0.
      return count > 0 ? { type: 'move', index: (index + 1) % count } : PASS
    case 'ArrowUp':
      // Up does not wrap: from item 0 it gives -1, which clears the selection.
      return isSelected ? { type: 'move', index: index - 1 } : PASS
    case 'Tab':
      // Without a selection, Tab accepts item 0.
      return count === 0 || (tab === 'shell' && !isSelected) ? PASS : { type: 'accept', index: Math.max(index, 0) }
    case 'Enter':
      return isSelected ? { type: 'accept', index } : { type: 'dismiss', isTaken: false }
    case 'Escape':
      return { type: 'dismiss', isTaken: true }
    default:
      return PASS
  }
}
