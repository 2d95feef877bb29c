import type { KeyboardEvent } from 'react'

/** Letters that are typed within this time look for one entry. */
const SEARCH_MS = 1000

let search: { menu?: Element; text: string; at: number } = { text: '', at: 0 }

/**
 * For `onKeyDownCapture` of a menu or a list of choices: arrow keys and letters move to another entry at once. Radix does
 * it in a timer, so that an Enter that follows quickly would choose the previous one.
 */
export function moveInMenu(event: KeyboardEvent<HTMLElement>): void {
  const { key, currentTarget: menu, target, ctrlKey, altKey, metaKey } = event
  // The keys of a submenu pass here, too.
  if (ctrlKey || altKey || metaKey || !menu.contains(target as Element)) return
  const entries = Array.from(
    menu.querySelectorAll<HTMLElement>(':is([role^=menuitem], [role=option]):not([data-disabled])'),
  )
  const at = entries.indexOf(document.activeElement as HTMLElement)
  const next = key.length === 1 ? find(entries, at, event) : step(entries, at, key, menu.role === 'menu')
  if (!next) return
  event.preventDefault()
  next.focus()
}

function step(entries: HTMLElement[], at: number, key: string, isLoop: boolean): HTMLElement | undefined {
  const last = entries.length - 1
  if (key === 'Home' || (key === 'ArrowDown' && isLoop && at === last)) return entries[0]
  if (key === 'End' || (key === 'ArrowUp' && at < (isLoop ? 1 : 0))) return entries[last]
  if (key === 'ArrowDown') return entries[Math.min(at + 1, last)]
  return key === 'ArrowUp' ? entries[Math.max(at - 1, 0)] : undefined
}

function find(entries: HTMLElement[], at: number, event: KeyboardEvent): HTMLElement | undefined {
  const { key, timeStamp, currentTarget: menu } = event
  const earlier = search.menu === menu && timeStamp - search.at < SEARCH_MS ? search.text : ''
  // Alone, a space chooses the entry.
  if (key === ' ' && earlier === '') return undefined
  const typed = earlier + key.toLowerCase()
  search = { menu, text: typed, at: timeStamp }
  // The same letter again moves on to the next entry that starts with it.
  const isLetter = typed === key.toLowerCase().repeat(typed.length)
  const text = isLetter ? key.toLowerCase() : typed
  const from = isLetter ? at + 1 : Math.max(at, 0)
  return [...entries.slice(from), ...entries.slice(0, from)].find(({ textContent }) =>
    textContent.trim().toLowerCase().startsWith(text),
  )
}
