import { memo } from 'react'
import { create } from 'zustand'
import { cn } from '../cn.ts'
import type { OsMark } from './os-marks.ts'

export interface OsIconProps {
  /** An icon id from the list of operating systems. Unknown ones show a server. */
  icon: string
  /** Without a label, screen readers skip the icon. */
  label?: string
  size?: keyof typeof SIZES
  osId?: string
}

const SIZES = {
  xs: 'size-5 rounded-sm',
  sm: 'size-6 rounded-md',
  md: 'size-control rounded-md',
  lg: 'size-11 rounded-lg',
}

/** For systems without a logo, or whose logo we may not use. */
const LINE_MARKS: Partial<Record<string, string>> = {
  laptop:
    'M18 5a2 2 0 0 1 2 2v8.526a2 2 0 0 0 .212.897l1.068 2.127a1 1 0 0 1-.9 1.45H3.62a1 1 0 0 1-.9-1.45l1.068-2.127A2 2 0 0 0 4 15.526V7a2 2 0 0 1 2-2zM20.054 15.987H3.946',
  monitor: 'M4 3h16a2 2 0 0 1 2 2v10a2 2 0 0 1-2 2H4a2 2 0 0 1-2-2V5a2 2 0 0 1 2-2zM8 21h8M12 17v4',
  network:
    'M17 16h4a1 1 0 0 1 1 1v4a1 1 0 0 1-1 1h-4a1 1 0 0 1-1-1v-4a1 1 0 0 1 1-1zM3 16h4a1 1 0 0 1 1 1v4a1 1 0 0 1-1 1H3a1 1 0 0 1-1-1v-4a1 1 0 0 1 1-1zM10 2h4a1 1 0 0 1 1 1v4a1 1 0 0 1-1 1h-4a1 1 0 0 1-1-1V3a1 1 0 0 1 1-1zM5 16v-3a1 1 0 0 1 1-1h12a1 1 0 0 1 1 1v3M12 12V8',
  terminal: 'M12 19h8M4 17l6-6-6-6',
  server:
    'M4 2h16a2 2 0 0 1 2 2v4a2 2 0 0 1-2 2H4a2 2 0 0 1-2-2V4a2 2 0 0 1 2-2zM4 14h16a2 2 0 0 1 2 2v4a2 2 0 0 1-2 2H4a2 2 0 0 1-2-2v-4a2 2 0 0 1 2-2zM6 6h.01M6 18h.01',
}

/** All logos are as large as a library, so they are read after the first frame. */
const useLogos = create<{ logoOf?: (icon: string) => OsMark | undefined }>(() => ({}))
const readLogos = async () => useLogos.setState({ logoOf: (await import('./os-marks.ts')).osMark })
requestIdleCallback(readLogos, { timeout: 1000 })

const LINE = 'fill-none stroke-current stroke-2 [stroke-linecap:round] [stroke-linejoin:round]'

export const OsIcon = memo(function OsIcon({ icon, label, size = 'md', osId }: OsIconProps) {
  const { logoOf } = useLogos()
  const logo = logoOf?.(icon)
  const line = LINE_MARKS[icon] ?? (logoOf && LINE_MARKS['server'])
  return (
    <span
      {...(label ? { role: 'img', 'aria-label': label, title: label } : { 'aria-hidden': true })}
      data-icon={icon}
      data-os={osId}
      className={cn('inline-flex shrink-0 items-center justify-center bg-current/12 text-muted', SIZES[size])}
      style={{ color: logo?.ink }}
    >
      {/* The same elements for every system, so that a list that shows other hosts creates none. A mask would cost more. */}
      <svg aria-hidden viewBox="0 0 24 24" width={`${(logo?.scale ?? 0.5625) * 100}%`} className="overflow-visible">
        <path d={logo?.path ?? line} className={logo ? 'fill-current' : LINE} />
      </svg>
    </span>
  )
})
