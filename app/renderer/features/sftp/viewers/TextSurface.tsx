import { type ComponentProps, useState } from 'react'

interface TextSurfaceProps extends ComponentProps<'textarea'> {
  lines: number
}

/** In pixels, so that a line's number can be placed without measuring. */
export const LINE_HEIGHT = 20
/** More than any screen shows. A file may have a million lines: only these get a number. */
const NUMBERED_LINES = 150

/** Plain text with the numbers of its lines. */
export function TextSurface({ lines, ...textarea }: TextSurfaceProps) {
  const [scrollTop, setScrollTop] = useState(0)
  const above = Math.floor(scrollTop / LINE_HEIGHT)
  const numbers = Array.from({ length: Math.min(NUMBERED_LINES, lines - above) }, (_, at) => above + at + 1)
  return (
    <div
      style={{ lineHeight: `${LINE_HEIGHT}px` }}
      className="flex min-h-0 flex-1 overflow-hidden rounded-md border border-control font-mono text-sm has-focus-visible:border-primary"
    >
      <div
        aria-hidden
        className="box-content shrink-0 overflow-hidden bg-hover px-2.5 text-right text-muted"
        style={{ width: `${Math.max(2, String(lines).length)}ch` }}
      >
        <pre className="h-0 pt-2" style={{ translate: `0 ${above * LINE_HEIGHT - scrollTop}px` }}>
          {numbers.join('\n')}
        </pre>
      </div>
      <textarea
        wrap="off"
        spellCheck={false}
        {...textarea}
        className="min-w-0 flex-1 resize-none px-3 py-2 [tab-size:4] outline-none"
        onScroll={({ currentTarget }) => setScrollTop(currentTarget.scrollTop)}
      />
    </div>
  )
}
