import type { ReactNode } from 'react'
import { useTranslation } from 'react-i18next'
import { cn } from '../cn.ts'
import { IconButton } from '../controls/IconButton.tsx'
import { ChevronIcon } from '../icons.tsx'
import { screenTitleClass } from '../styles.ts'

export interface ScreenHeaderProps {
  title: ReactNode
  subtitle?: ReactNode
  onBack?: () => void
  backLabel?: string
  actions?: ReactNode
  toolbar?: ReactNode
  /** Aligns it with content below that is `mx-auto max-w-content` in a scroll container with a stable gutter. */
  contained?: boolean
}

export function ScreenHeader({ title, subtitle, onBack, backLabel, actions, toolbar, contained }: ScreenHeaderProps) {
  const { t } = useTranslation()
  return (
    <header className={cn('shrink-0 border-b px-4 py-2', contained && 'overflow-hidden [scrollbar-gutter:stable]')}>
      <div className={cn('flex flex-col gap-2', contained && 'mx-auto max-w-content')}>
        {/* Beside the title there is room for two lines of text, so that the titles and tool bars of all screens are in the same place. */}
        <div className="flex min-h-10 items-center gap-2">
          {onBack && (
            <IconButton label={backLabel ?? t('actions.back')} className="-ml-2" onClick={onBack}>
              <ChevronIcon direction="left" />
            </IconButton>
          )}
          <div className="flex min-w-0 flex-1 flex-wrap items-center gap-x-3">
            <h1 className={`${screenTitleClass} max-w-full truncate`}>{title}</h1>
            {subtitle && <p className="min-w-0 flex-1 basis-64 text-sm/4 wrap-anywhere text-muted">{subtitle}</p>}
          </div>
          {actions}
        </div>
        {toolbar && <div className="flex flex-wrap items-center gap-2">{toolbar}</div>}
      </div>
    </header>
  )
}
