import type { ReactNode } from 'react'
import { useTranslation } from 'react-i18next'
import { cn } from '../../kit/cn.ts'
import { IconButton } from '../../kit/controls/IconButton.tsx'
import { SeverityIcon } from '../../kit/display/SeverityIcon.tsx'
import { CloseIcon, Spinner } from '../../kit/icons.tsx'

interface PaneBarProps {
  /** Only a failure stays until it is dismissed. */
  look: 'busy' | 'held' | 'done' | 'failed'
  title: string
  children?: ReactNode
  action?: ReactNode
  onDismiss: () => void
}

const SEVERITIES = { held: 'warning', done: 'success', failed: 'error' } as const

/** Says above a terminal what is typed into it for the person. */
export function PaneBar({ look, title, children, action, onDismiss }: PaneBarProps) {
  const { t } = useTranslation('macro')
  const isFailed = look === 'failed'
  return (
    // In a small pane, it leaves half of the terminal in view.
    <div className="pointer-events-none absolute inset-x-0 top-2 flex h-1/2 items-start justify-center px-2">
      <div
        role={isFailed ? 'alert' : 'status'}
        className={cn(
          'pointer-events-auto flex max-h-full max-w-full items-center-safe gap-x-2.5 overflow-y-auto rounded-lg border bg-raised py-1 pl-3 shadow-floating',
          isFailed || action ? 'pr-1' : 'pr-3',
          isFailed && 'border-danger/35',
        )}
      >
        {look === 'busy' ? <Spinner className="text-primary" /> : <SeverityIcon severity={SEVERITIES[look]} />}
        {/* In a narrow pane, the buttons stand below the text. */}
        <div className="flex min-w-0 flex-1 flex-wrap items-center gap-x-2.5 gap-y-1">
          <div className="flex min-w-0 flex-wrap items-baseline gap-x-2.5 py-1">
            <span className={cn('font-semibold wrap-anywhere', isFailed && 'text-danger')}>{title}</span>
            {children}
          </div>
          {action}
        </div>
        {isFailed && (
          <IconButton size="sm" label={t('bar.dismiss')} onClick={onDismiss}>
            <CloseIcon />
          </IconButton>
        )}
      </div>
    </div>
  )
}
