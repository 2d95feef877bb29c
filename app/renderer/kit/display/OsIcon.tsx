import { Laptop, Network } from 'lucide-react'
import { memo } from 'react'
import { cn } from '../cn.ts'
import { ComputerIcon, HostsIcon, type Icon, PromptIcon, icon as lineIcon } from '../icons.tsx'
import { osMark } from './os-marks.ts'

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
const LINE_MARKS: Partial<Record<string, Icon>> = {
  laptop: lineIcon(Laptop),
  monitor: ComputerIcon,
  network: lineIcon(Network),
  terminal: PromptIcon,
}

export const OsIcon = memo(function OsIcon({ icon, label, size = 'md', osId }: OsIconProps) {
  const mark = osMark(icon)
  const LineMark = LINE_MARKS[icon] ?? HostsIcon
  return (
    <span
      {...(label ? { role: 'img', 'aria-label': label, title: label } : { 'aria-hidden': true })}
      data-icon={icon}
      data-os={osId}
      className={cn('inline-flex shrink-0 items-center justify-center bg-current/12 text-muted', SIZES[size])}
      style={{ color: mark?.ink }}
    >
      {mark ? (
        <span
          className="size-full bg-current"
          style={{ mask: `url("${mark.url}") center / ${mark.scale * 100}% no-repeat` }}
        />
      ) : (
        <LineMark className="size-9/16" />
      )}
    </span>
  )
})
