/*
 * Draws the greyed rest of the command line at the cursor of one pane. React renders the text from
 * the suggestions store, while place, font and colors are read from the terminal and written to
 * the style in the callback given to `followTerminal`. The element starts invisible and shows once
 * a cursor cell is found.
 */
import { useLayoutEffect, useRef } from 'react'
import { runtimes } from '../../workspace/runtime/runtimes.ts'
import { cursorCell, followTerminal } from './cursor.ts'
import { useSuggestions } from './state.ts'

/** The rest of the most likely command line, in grey after the cursor. */
export function Ghost({ paneId }: { paneId: string }) {
  const text = useSuggestions(({ shown }) => shown?.ghost ?? '')
  const ghost = useRef<HTMLDivElement>(null)
  // Splits by code points, not UTF-16 units, so a surrogate pair is not torn between the two
  // spans.
  const [first = '', ...rest] = text

  useLayoutEffect(() => {
    const runtime = runtimes.get(paneId)
    if (!runtime) return undefined
    const { ctl, el } = runtime
    return followTerminal(ctl.raw, el, () => {
      const cell = cursorCell(paneId)
      const { style } = ghost.current!
      // Set before the return below, so that a cursor scrolled out of view hides the text instead
      // of leaving it at its old place.
      style.visibility = cell ? 'visible' : 'hidden'
      if (!cell) return
      const { fontFamily = 'monospace', fontSize = 14, letterSpacing, cursorStyle = 'block', theme } = ctl.raw.options
      Object.assign(style, {
        left: `${cell.left}px`,
        top: `${cell.top}px`,
        maxWidth: `${cell.gridRight - cell.left}px`,
        height: `${cell.height}px`,
        lineHeight: `${cell.height}px`,
        fontFamily,
        fontSize: `${fontSize}px`,
        letterSpacing: `${letterSpacing ?? 0}px`,
        color: theme?.foreground ?? '',
      })
      // Draws a steady block cursor over the terminal's own, or the character on it would disappear whenever that
      // blinks.
      const { style: letter } = ghost.current!.firstElementChild as HTMLElement
      // Needs both theme colors, as the letter is drawn in the one on a block of the other.
      const isOnBlock = cursorStyle === 'block' && theme?.background !== undefined && theme.cursor !== undefined
      letter.color = isOnBlock ? theme.background! : ''
      letter.backgroundColor = isOnBlock ? theme.cursor! : ''
      letter.opacity = isOnBlock ? '1' : ''
    })
  }, [paneId])

  return (
    <div
      ref={ghost}
      aria-hidden
      data-ghost
      className="pointer-events-none invisible absolute overflow-hidden whitespace-pre"
    >
      <span className="inline-block opacity-70">{first}</span>
      <span className="opacity-70">{rest.join('')}</span>
    </div>
  )
}
