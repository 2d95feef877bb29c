/** All that a window keeps of its own. The rest is a copy of what the main process holds. */
type Key = 'velmarch.ui.scale' | 'velmarch.ui.language' | 'velmarch.sidebar.collapsed'

/** The stored text if it is one of the given ones. A storage that is turned off holds nothing. */
export function readStored<Value extends string>(key: Key, values: readonly Value[]): Value | undefined {
  try {
    const stored = localStorage.getItem(key)
    return values.find((value) => value === stored)
  } catch {
    return undefined
  }
}

export function writeStored(key: Key, value: string): void {
  try {
    localStorage.setItem(key, value)
  } catch {
    // A storage that is full or turned off: the choice still holds until the window closes.
  }
}
