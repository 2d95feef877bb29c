/** Keeps the browser's own shortcuts, menus and navigation out of an application's window. */
export function guardPage(platform: string): void {
  /** With Ctrl these keys edit; all others would be commands to the browser. */
  const editingKeys = /^([acvxyz]|Arrow\w+|Home|End|Backspace|Delete|Insert)$/i
  const editingKeysWithShift = /^(z|Arrow\w+|Home|End|Backspace)$/i
  const browserKeys = /^(F\d+|Browser\w+|Zoom\w+|New|Open|Close|Save|Print|Help|Find)$/

  addEventListener('keydown', (event) => isPasteKey(event) && event.stopImmediatePropagation(), true)
  preventLast('keydown', isBrowserKey)
  preventLast('wheel', (event) => event.ctrlKey)
  preventLast('contextmenu', () => true)
  preventLast('auxclick', () => true)
  preventLast('click', opensLinkElsewhere)
  // A file dropped where nothing handles it would open in a browser window.
  preventLast('dragover', (event) => !isTextIntoField(event))
  preventLast('drop', (event) => !isTextIntoField(event))
  // Only the application navigates its page. Reloads and moves within the page stay possible.
  navigation.addEventListener('navigate', (event) => {
    if (event.navigationType !== 'reload' && !event.destination.sameDocument) event.preventDefault()
  })

  /** Hidden from the page and left to the browser, which pastes. */
  function isPasteKey(event: KeyboardEvent): boolean {
    if (platform === 'darwin' || event.altKey || event.metaKey || !event.shiftKey) return false
    return event.ctrlKey ? latinKey(event).toLowerCase() === 'v' : event.key === 'Insert'
  }

  function isBrowserKey(event: KeyboardEvent): boolean {
    const { altKey, shiftKey } = event
    const key = latinKey(event)
    const ctrl = event.ctrlKey || event.metaKey
    if (event.getModifierState('AltGraph')) return false
    if (browserKeys.test(key) || (shiftKey && key === 'Escape')) return true
    if (ctrl) return !(shiftKey ? editingKeysWithShift : editingKeys).test(key)
    // On macOS Alt types letters.
    return altKey && platform !== 'darwin'
  }

  function opensLinkElsewhere(event: MouseEvent): boolean {
    const isOnLink = event.composedPath().some((node) => node instanceof Element && node.matches(':any-link'))
    return isOnLink && (event.ctrlKey || event.metaKey || event.shiftKey || event.altKey)
  }

  function isTextIntoField({ target, dataTransfer }: DragEvent): boolean {
    return target instanceof Element && target.matches(':read-write') && !dataTransfer?.types.includes('Files')
  }

  /** With a non-Latin layout the browser goes by the position of a key. */
  function latinKey({ key, code }: KeyboardEvent): string {
    return /^[^ -~]$/.test(key) && code.startsWith('Key') ? code.slice(3) : key
  }

  /**
   * Prevents the default after the page has handled the event, since pages ignore events that are already prevented.
   * That is when the event is back at the window, or when the page stops its propagation.
   */
  function preventLast<Type extends keyof WindowEventMap>(
    type: Type,
    isUnwanted: (event: WindowEventMap[Type]) => boolean,
  ) {
    const onCapture = (event: WindowEventMap[Type]) => {
      if (!event.isTrusted || !isUnwanted(event)) return
      const onReturn = () => {
        // The pointer shows that nothing here accepts the drop.
        if (event instanceof DragEvent && event.dataTransfer && !event.defaultPrevented)
          event.dataTransfer.dropEffect = 'none'
        prevent()
      }
      const prevent = () => {
        removeEventListener(type, onReturn)
        event.preventDefault()
      }
      addEventListener(type, onReturn, { passive: false })
      for (const stop of ['stopPropagation', 'stopImmediatePropagation'] as const)
        event[stop] = () => {
          prevent()
          Event.prototype[stop].call(event)
        }
    }
    addEventListener(type, onCapture, { capture: true, passive: false })
  }
}
