/*
 * Draws the mark as an inline SVG image that screen readers skip. The SVG is percent-encoded
 * because a raw `#` would end the data URL.
 */
import { BRAND_MARK_SMALL_SVG, BRAND_MARK_SVG } from '../rules/brand-mark.ts'
import { cn } from './cn.ts'

export function BrandMark({ small = false, className }: { small?: boolean; className?: string }) {
  return (
    <img
      alt=""
      aria-hidden
      draggable={false}
      src={`data:image/svg+xml,${encodeURIComponent(small ? BRAND_MARK_SMALL_SVG : BRAND_MARK_SVG)}`}
      className={cn('shrink-0', small ? 'preset:size-5' : 'preset:size-12', className)}
    />
  )
}
