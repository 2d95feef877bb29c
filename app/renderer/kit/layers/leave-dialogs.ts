type RequestClose = (then: () => void) => void

/** How to close each open dialog, the topmost last. */
const opened: RequestClose[] = []

/** Returns the function to call when the dialog has closed. */
export function noteDialog(requestClose: RequestClose): () => void {
  opened.push(requestClose)
  return () => void opened.splice(opened.indexOf(requestClose), 1)
}

/**
 * For what shows another screen while a dialog may be open: the dialog closes first, like with Escape. If its unsaved
 * input is to be kept, nothing else happens.
 */
export function leaveDialogs(then: () => void, open = [...opened]): void {
  const top = open.pop()
  if (top) top(() => leaveDialogs(then, open))
  else then()
}
