const INDENT_PX = 24

/** Opens the same menu as a right click. */
export function openContextMenu(element: Element): void {
  const { left, top, width, height } = element.getBoundingClientRect()
  element.dispatchEvent(
    new MouseEvent('contextmenu', {
      bubbles: true,
      cancelable: true,
      clientX: left + Math.min(INDENT_PX, width / 2),
      clientY: top + height / 2,
    }),
  )
}
