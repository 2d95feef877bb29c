import { type MouseEvent, type PointerEvent, useRef } from 'react'

/**
 * Another tab on screen has other controls and needs another width. So that nothing moves below the pointer, the tabs
 * keep their widths while it is over them, and a double click belongs to the tab of its first click.
 */
export function keepWidths({ currentTarget: list }: PointerEvent): void {
  const widths = tabsIn(list).map((tab) => [tab, tab.getBoundingClientRect().width] as const)
  for (const [{ style }, width] of widths) Object.assign(style, { flex: 'none', width: `${width}px` })
  const release = () => {
    for (const { style } of tabsIn(list)) Object.assign(style, { flex: '', width: '' })
  }
  // React's own event does not come if the tab below the pointer was closed.
  list.addEventListener('pointerleave', release, { once: true })
}

const tabsIn = (list: Element) => [...list.querySelectorAll<HTMLElement>('[role=tab]')]

export function useWholeDoubleClicks() {
  const first = useRef<Element>(undefined)
  const hasMoved = ({ target }: MouseEvent) => first.current?.isConnected && !first.current.contains(target as Element)

  return {
    onClickCapture(event: MouseEvent): void {
      const target = event.target as Element
      if (event.detail < 2)
        first.current = target.closest('button, [role=button]')
          ? undefined
          : (target.closest('[role=tab]') ?? undefined)
      else if (hasMoved(event)) event.stopPropagation()
    },
    onDoubleClickCapture(event: MouseEvent): void {
      if (!hasMoved(event)) return
      event.stopPropagation()
      first.current!.dispatchEvent(new window.MouseEvent('dblclick', { bubbles: true }))
    },
  }
}
