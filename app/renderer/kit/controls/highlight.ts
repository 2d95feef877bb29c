import { useState } from 'react'

interface HighlightOptions<Item> {
  items: Pick<readonly Item[], 'length' | 'at'>
  keyOf: (item: Item) => string
  /** -1 if it is not in the list. */
  indexOf: (key: string) => number
  /** The key of the first highlighted entry, if not of the first in the list. */
  initial?: string
  /** While entries are still missing, the first one may yet change, and Enter must not choose it. */
  isLoading?: boolean
}

/** Names the entry and not its place: screen readers read the highlighted entry of a new search only if its id is new. */
export const optionId = (listId: string, key: string): string => `${listId}-${encodeURIComponent(key)}`

/**
 * The highlighted entry below a search field. Known by its key and not by its place: in a list that changes meanwhile,
 * Enter must not choose what has moved there. If the entry is gone, nothing is highlighted until the next key.
 */
export function useHighlight<Item>({ items, keyOf, indexOf, initial, isLoading }: HighlightOptions<Item>) {
  const [key, setKey] = useState(initial)
  const first = items.at(0)
  if (key === undefined && first !== undefined && !isLoading) setKey(keyOf(first))
  // After each letter it is the first, which needs no search through a long list.
  const isFirst = first !== undefined && (key === undefined ? !isLoading : key === keyOf(first))
  const index = isFirst ? 0 : key === undefined ? -1 : indexOf(key)

  return {
    /** -1 for none. */
    index,
    item: index < 0 ? undefined : items.at(index),
    set: (item: Item): void => setKey(keyOf(item)),
    /** For a new search. */
    reset: (): void => setKey(undefined),
    /** Returns the new index. */
    step(delta: 1 | -1): number {
      const { length } = items
      const next = index < 0 && delta < 0 ? length - 1 : (index + delta + length) % length
      if (length > 0) setKey(keyOf(items.at(next)!))
      return next
    },
  }
}
