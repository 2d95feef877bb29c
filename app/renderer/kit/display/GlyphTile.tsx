/*
 * Draws a glyph on a coloured square, hidden from screen readers, so its meaning must also stand
 * in text.
 */
import type { ReactNode } from 'react'

const TONES = { primary: 'bg-primary/15 text-primary', neutral: 'bg-hover text-muted' }

export function GlyphTile({ glyph, tone = 'primary' }: { glyph: ReactNode; tone?: keyof typeof TONES }) {
  return (
    <span aria-hidden className={`grid size-control shrink-0 place-content-center rounded-md font-bold ${TONES[tone]}`}>
      {glyph}
    </span>
  )
}
