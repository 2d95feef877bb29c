import type { ConnLogEntry } from '#contract/ipc/views/sessions'
import { cn } from '../../../kit/cn.ts'
import { VirtualList } from '../../../kit/screens/VirtualList.tsx'
import { logTime } from './format.ts'

const LOG_LEVEL_CLASS = { debug: 'text-muted', info: 'text-text', warn: 'text-warning', error: 'text-danger' }
const LINE_PX = 18

interface LogLinesProps {
  entries: ConnLogEntry[]
  label: string
  /** Sets the maximum height. */
  className: string
}

export function LogLines({ entries, label, className }: LogLinesProps) {
  return (
    <VirtualList
      role="group"
      aria-label={label}
      tabIndex={0}
      items={entries}
      estimateSize={LINE_PX}
      inset={6}
      className={cn('h-auto rounded-md bg-hover px-3 font-mono text-xs/4.5 select-text', className)}
      renderItem={({ ts, level, msg }) => (
        <p className={cn('flex gap-2', LOG_LEVEL_CLASS[level])}>
          <span className="shrink-0 text-muted">{logTime(ts)}</span>
          <span className="w-10 shrink-0 uppercase">{level}</span>
          <span className="min-w-0 wrap-anywhere whitespace-pre-wrap">{msg}</span>
        </p>
      )}
    />
  )
}
