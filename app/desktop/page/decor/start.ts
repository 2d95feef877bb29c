import type { DrawnBox, showBox } from './box.ts'
import type { Drag, addFrameControls } from './frame.ts'
import type { drawIcon } from './icon.ts'
import type { openLayer, Sheet } from './layer.ts'
import type { DrawnEntry, showMenu } from './menu.ts'

/** What the main process can call. A null answer means that it was dismissed. */
export interface Decor {
  menu(entries: DrawnEntry[]): Promise<number | null>
  box(box: DrawnBox): Promise<number | null>
  dismissMenu(): void
  dismissBox(): void
  /** Blocks the page while a dialog of another program belongs to it. */
  setVeiled(isVeiled: boolean): void
  setResizable(isResizable: boolean): void
  drawIcon: typeof drawIcon
}

/** What the decor reports to the main process. */
export type DecorNews =
  | { kind: 'state'; isFocused: boolean }
  | { kind: 'drag'; drag: Drag }
  | { kind: 'keys'; keys: string }
  | { kind: 'zoom' | 'contextMenu' | 'paste' }

export interface DecorStart {
  openLayer: typeof openLayer
  showMenu: typeof showMenu
  showBox: typeof showBox
  addFrameControls: typeof addFrameControls
  drawIcon: typeof drawIcon
  call: (text: string) => void
  css: string
  title: string
  isFrameless: boolean
}

/** Runs before the page, in an isolated script world: it shares the page's document but none of its objects. */
export function startDecor({ openLayer, showMenu, showBox, addFrameControls, call, ...options }: DecorStart): Decor {
  const tell = (news: DecorNews) => call(JSON.stringify(news))
  const layer = openLayer(options.css)
  const drag = (step: Drag) => tell({ kind: 'drag', drag: step })
  const edges = options.isFrameless ? addFrameControls(layer, drag, () => tell({ kind: 'zoom' })) : null
  const veils: Sheet[] = []
  let menu: Sheet | undefined
  let box: Sheet | undefined
  let pointer = { x: innerWidth / 2, y: innerHeight / 3 }

  const notifyState = () => tell({ kind: 'state', isFocused: document.hasFocus() })
  for (const type of ['focus', 'blur', 'resize', 'visibilitychange', 'DOMContentLoaded'])
    addEventListener(type, notifyState)
  addEventListener('DOMContentLoaded', () => (document.title ||= options.title))
  for (const type of ['pointerdown', 'contextmenu'] as const) addEventListener(type, onPointer, true)
  // Ctrl+Shift+V pastes text only. With files or a picture on the clipboard, it does what the menu's entry does.
  let isTextWanted = false
  addEventListener('keydown', ({ ctrlKey, shiftKey }) => (isTextWanted = ctrlKey && shiftKey), true)
  addEventListener(
    'paste',
    ({ isTrusted, clipboardData }) => {
      if (isTrusted && isTextWanted && clipboardData?.types.length === 0) tell({ kind: 'paste' })
      isTextWanted = false
    },
    true,
  )
  // A key that the page handles does not get here, or has its default prevented.
  addEventListener('keydown', (event) => {
    if (!event.isTrusted || event.defaultPrevented || event.repeat) return
    if (event.ctrlKey || event.metaKey) tell({ kind: 'keys', keys: keysOf(event) })
  })

  return {
    menu: (entries) => {
      menu?.end(null)
      if (layer.isOpen()) return Promise.resolve(null)
      menu = showMenu(layer, entries, pointer)
      return menu.answer
    },
    box: (drawn) => {
      menu?.end(null)
      box = showBox(layer, drawn)
      return box.answer
    },
    dismissMenu: () => menu?.end(null),
    dismissBox: () => box?.end(null),
    setVeiled: (isVeiled) => (isVeiled ? veils.push(layer.open('veil', () => {})) : veils.pop()?.end(null)),
    setResizable: (isResizable) => edges?.toggleAttribute('hidden', !isResizable),
    drawIcon: options.drawIcon,
  }

  function onPointer({ type, isTrusted, clientX, clientY }: MouseEvent): void {
    if (!isTrusted || layer.isOpen()) return
    pointer = { x: clientX, y: clientY }
    if (type === 'contextmenu') tell({ kind: 'contextMenu' })
  }

  function keysOf({ key, ctrlKey, metaKey, altKey, shiftKey }: KeyboardEvent): string {
    const held = [ctrlKey && 'Ctrl', metaKey && 'Cmd', altKey && 'Alt', shiftKey && 'Shift']
    return [...held, key.length === 1 ? key.toUpperCase() : key].filter(Boolean).join('+')
  }
}
