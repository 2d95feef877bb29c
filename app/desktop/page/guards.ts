/** Keeps the browser's own habits out of an application's window. */
export function guardPage(): void {
  const ctrlKeys = /^([tnwrfgpsoudhjlke+=0-9_-]|Tab|Page(Up|Down))$/i
  const ctrlShiftKeys = /^([a-uw-y]|Delete)$/i
  const altKeys = /^(Arrow(Left|Right)|Home|[a-z])$/i

  /** Editing keys stay the page's own: Ctrl with A, C, V, X, Y, Z, the arrows and Backspace. */
  function isBrowserKey(event: KeyboardEvent): boolean {
    const { key, altKey, shiftKey } = event
    const ctrl = event.ctrlKey || event.metaKey
    if (event.getModifierState('AltGraph')) return false
    if (/^F\d+$/.test(key)) return true
    if (ctrl && !altKey) return ctrlKeys.test(key) || (shiftKey && ctrlShiftKeys.test(key))
    return (altKey && !ctrl && altKeys.test(key)) || (shiftKey && key === 'Escape')
  }

  addEventListener('keydown', (event) => isBrowserKey(event) && event.preventDefault())
  addEventListener('wheel', (event) => event.ctrlKey && event.preventDefault(), { passive: false })
  // A file dropped where nobody takes it would open in a browser window.
  for (const type of ['dragover', 'drop', 'contextmenu', 'auxclick'])
    addEventListener(type, (event) => event.preventDefault())
  // Only the application moves its page. Reloading stays possible, places within the page too.
  navigation.addEventListener('navigate', (event) => {
    if (event.navigationType !== 'reload' && !event.destination.sameDocument) event.preventDefault()
  })
}
