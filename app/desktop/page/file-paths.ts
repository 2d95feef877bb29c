/**
 * Learns where dropped and chosen files lie. Only the main process can find that out, and a page wants to know at once:
 * so the event is held back, and sent on when the paths are there. Answers the way to ask for one.
 */
export function learnFilePaths(askPaths: () => Promise<unknown>): (file: unknown) => string {
  const paths = new WeakMap<object, string>()
  /** The main process takes one list for each question. */
  const waiting: File[][] = []
  Object.defineProperty(globalThis, 'desktopFiles', { value: () => waiting.shift() })

  addEventListener('drop', onDrop, true)
  for (const type of ['input', 'change']) addEventListener(type, onChoice, true)
  return (file) => (file instanceof File && paths.get(file)) || ''

  function onDrop(event: DragEvent): void {
    const original = event.dataTransfer
    if (!event.isTrusted || !original?.files.length) return
    event.preventDefault()
    // The browser empties its own when the event is over.
    const dataTransfer = new DataTransfer()
    for (const file of original.files) dataTransfer.items.add(file)
    for (const type of original.types) if (type !== 'Files') dataTransfer.setData(type, original.getData(type))
    const { clientX, clientY, screenX, screenY, ctrlKey, shiftKey, altKey, metaKey } = event
    const place = { clientX, clientY, screenX, screenY, ctrlKey, shiftKey, altKey, metaKey }
    const again = new DragEvent('drop', { ...place, dataTransfer, bubbles: true, cancelable: true, composed: true })
    void sendOn(event, again, [...dataTransfer.files])
  }

  function onChoice(event: Event): void {
    const { target, type, isTrusted } = event
    if (isTrusted && target instanceof HTMLInputElement && target.files?.length)
      void sendOn(event, new Event(type, { bubbles: true }), [...target.files])
  }

  async function sendOn(event: Event, again: Event, files: File[]): Promise<void> {
    const [target] = event.composedPath()
    event.stopImmediatePropagation()
    waiting.push(files)
    // Without their paths the files are still worth having.
    const found = await askPaths().catch(() => null)
    if (Array.isArray(found)) for (const [i, file] of files.entries()) paths.set(file, String(found[i] ?? ''))
    target?.dispatchEvent(again)
  }
}
