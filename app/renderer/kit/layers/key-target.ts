/** A key that is typed here is not meant for a list. */
export const isEditable = (target: EventTarget | null): boolean =>
  target instanceof Element &&
  target.closest('input, textarea, select, [contenteditable="true"], [role="combobox"]') !== null

export const dialogOpen = (): boolean => document.querySelector('[role="dialog"], [role="alertdialog"]') !== null

/** A dialog, a menu or anything that floats lies over the screen, and the keys are its. A tooltip takes none. */
export const overlayOpen = (): boolean =>
  dialogOpen() ||
  document.querySelector('[role="menu"], [data-radix-popper-content-wrapper]:not(:has([role="tooltip"]))') !== null
