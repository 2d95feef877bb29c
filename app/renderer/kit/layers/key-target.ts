/** Whether the element accepts typing, so that lists must ignore its keys. */
export const isEditable = (target: EventTarget | null): boolean =>
  target instanceof Element &&
  target.closest('input, textarea, select, [contenteditable="true"], [role="combobox"]') !== null

export const dialogOpen = (): boolean => document.querySelector('[role="dialog"], [role="alertdialog"]') !== null

/** A menu, a list of choices or a popover. Tooltips do not count. */
export const menuOpen = (): boolean =>
  document.querySelector('[role="menu"], [data-radix-popper-content-wrapper]:not(:has([role="tooltip"]))') !== null

/** Whether a dialog, a menu or another floating element is open and gets the keys. */
export const overlayOpen = (): boolean => dialogOpen() || menuOpen()
