/**
 * Learns the paths of dropped and chosen files. Only the main process can find them, but a page expects them at once:
 * so the event is held back and dispatched again when they are known. Returns the function that gives a file's path.
 */
export function learnFilePaths(askPaths: () => Promise<unknown>): (file: unknown) => string {
  const paths = new WeakMap<object, string>()
  /** Files whose paths are being asked for. The main process answers in the same order. */
  const waiting: File[][] = []
  Object.defineProperty(globalThis, 'desktopFiles', { value: () => waiting.shift() })

  addEventListener('drop', onDrop, true)
  for (const type of ['input', 'change']) addEventListener(type, onChoice, true)
  return (file) => (file instanceof File && paths.get(file)) || ''

  function onDrop(event: DragEvent): void {
    const original = event.dataTransfer
    if (!event.isTrusted || !original?.files.length) return
    event.preventDefault()
    // The browser clears the original when the event is over.
    const dataTransfer = new DataTransfer()
    for (const file of original.files) dataTransfer.items.add(file)
    for (const type of original.types) if (type !== 'Files') dataTransfer.setData(type, original.getData(type))
    const { clientX, clientY, screenX, screenY, ctrlKey, shiftKey, altKey, metaKey } = event
    const again = new DragEvent('drop', {
      clientX,
      clientY,
      screenX,
      screenY,
      ctrlKey,
      shiftKey,
      altKey,
      metaKey,
      dataTransfer,
      bubbles: true,
      cancelable: true,
      composed: true,
    })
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
    // Even without their paths, the files can be read.
    const found = await askPaths().catch(() => null)
    if (Array.isArray(found)) for (const [i, file] of files.entries()) paths.set(file, String(found[i] ?? ''))
    target?.dispatchEvent(again)
  }
}
