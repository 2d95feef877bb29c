import type { Layer, Sheet } from './layer.ts'

export interface DrawnBox {
  title: string
  message: string
  detail?: string
  buttons: string[]
  defaultId: number
}

/** A message box in the middle of the window. The sheet's answer is the index of the chosen button. */
export function showBox(
  { make, open, root }: Layer,
  { title, message, detail, buttons: labels, defaultId }: DrawnBox,
): Sheet {
  /** Without such a pause, somebody types on who has not seen the box yet. */
  const PAUSE_MS = 300
  const sheet = open('veil', onKey)
  let isSeen = false
  let typedAt = performance.now()
  const buttons = labels.map((label, i) => {
    const onclick = ({ isTrusted }: Event) => isTrusted && sheet.end(i)
    return make('button', { className: i === defaultId ? 'default' : '', onclick }, label)
  })
  const text = make('div', { className: 'text', id: 'text' }, make('h2', {}, message))
  if (detail) text.append(make('p', {}, detail))
  Object.assign(sheet.dialog, { role: 'alertdialog', ariaLabel: title, ariaDescribedByElements: [text] })
  sheet.dialog.append(make('div', { className: 'box' }, make('h1', {}, title), text, make('footer', {}, ...buttons)))
  // A click beside the buttons does not move the focus.
  sheet.dialog.onmousedown = (event) => event.preventDefault()
  buttons[defaultId]?.focus({ focusVisible: true })
  return sheet

  function onKey({ key, shiftKey, repeat, timeStamp }: KeyboardEvent): void {
    // Whoever presses Enter again does answer.
    if (!/^(Enter| |Tab|Arrow\w+)$/.test(key)) typedAt = timeStamp
    else isSeen ||= timeStamp - typedAt > PAUSE_MS
    if (!isSeen && key !== 'Escape') return
    const place = buttons.findIndex((button) => button === root.activeElement)
    const move = (step: number) => buttons.at((place + step) % buttons.length)?.focus({ focusVisible: true })
    if (key === 'Escape') sheet.end(null)
    // A key that was held down before the box opened must not answer it.
    else if ((key === 'Enter' || key === ' ') && !repeat) sheet.end(place < 0 ? defaultId : place)
    else if (key === 'ArrowLeft' || (key === 'Tab' && shiftKey)) move(-1)
    else if (key === 'ArrowRight' || key === 'Tab') move(1)
    else if (key === 'ArrowDown' || key === 'ArrowUp') text.scrollBy(0, key === 'ArrowUp' ? -40 : 40)
  }
}
