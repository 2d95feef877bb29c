import { BRAND_MARK_SMALL_SVG, BRAND_MARK_SVG } from './brand-mark.ts'
import { cn } from '../cn.ts'

export function BrandMark({ small = false, className }: { small?: boolean; className?: string }) {
  return (
    <img
      alt=""
      aria-hidden
      draggable={false}
      src={urlOf(small ? BRAND_MARK_SMALL_SVG : BRAND_MARK_SVG)}
      className={cn('shrink-0', small ? 'preset:size-5' : 'preset:size-12', className)}
    />
  )
}

/** The page's icon is also the window's, in task bars and window switchers. */
export const WindowIcon = () => <link rel="icon" sizes="any" href={urlOf(BRAND_MARK_SMALL_SVG)} />

const urlOf = (svg: string): string => `data:image/svg+xml,${encodeURIComponent(svg)}`
