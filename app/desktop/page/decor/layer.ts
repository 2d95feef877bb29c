/** A modal element above the page. It has the keyboard until it ends. */
export interface Sheet {
  /** Fills the window. Its content is the caller's. */
  dialog: HTMLDialogElement
  end(answer: number | null): void
  /** Null when it was dismissed. */
  answer: Promise<number | null>
}

export interface Layer {
  root: ShadowRoot
  /** Creates an element. Strings become text nodes, never markup. */
  make: (tag: string, properties: Partial<HTMLElement>, ...children: (Node | string)[]) => HTMLElement
  open: (kind: string, onKey: (event: KeyboardEvent) => void) => Sheet
  isOpen(): boolean
}

/** Where the desktop layer draws in a window: above the page, which can neither read it nor click in it. */
export function openLayer(css: string): Layer {
  const host = document.createElement('desktop-layer')
  const root = host.attachShadow({ mode: 'closed' })
  const style = new CSSStyleSheet()
  style.replaceSync(css)
  root.adoptedStyleSheets = [style]
  const keyHandlers: ((event: KeyboardEvent) => void)[] = []

  // These listeners are the window's first: while a sheet is open, the page gets no key and no focus events.
  for (const type of ['keydown', 'keyup', 'focus', 'blur', 'focusin', 'focusout'])
    addEventListener(type, withhold, true)
  for (const type of ['pointerdown', 'pointerup', 'mousedown', 'mouseup', 'click', 'dblclick', 'contextmenu', 'wheel'])
    root.addEventListener(type, (event) => {
      event.stopPropagation()
      if (type === 'contextmenu') event.preventDefault()
    })
  addEventListener('DOMContentLoaded', () => host.isConnected || document.documentElement.append(host))

  function withhold(event: Event): void {
    if (keyHandlers.length === 0 || event.target === window) return
    event.stopImmediatePropagation()
    event.preventDefault()
    if (event instanceof KeyboardEvent && event.type === 'keydown' && event.isTrusted) keyHandlers.at(-1)?.(event)
  }

  function make(tag: string, properties: Partial<HTMLElement>, ...children: (Node | string)[]): HTMLElement {
    const element = Object.assign(document.createElement(tag), properties)
    element.append(...children)
    return element
  }

  function open(kind: string, onKey: (event: KeyboardEvent) => void): Sheet {
    const { promise, resolve } = Promise.withResolvers<number | null>()
    const dialog = Object.assign(document.createElement('dialog'), { className: kind, tabIndex: -1 })
    const end = (answer: number | null) => {
      if (!keyHandlers.includes(onKey)) return
      // Closing returns the focus to where it was.
      dialog.close()
      dialog.remove()
      keyHandlers.splice(keyHandlers.indexOf(onKey), 1)
      resolve(answer)
    }
    if (!host.isConnected) document.documentElement.append(host)
    keyHandlers.push(onKey)
    root.append(dialog)
    dialog.showModal()
    return { dialog, end, answer: promise }
  }

  return { root, make, open, isOpen: () => keyHandlers.length > 0 }
}
