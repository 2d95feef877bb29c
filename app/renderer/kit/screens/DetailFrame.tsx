import { Children, type ReactNode, type Ref } from 'react'
import { useTranslation } from 'react-i18next'
import { IconButton } from '../controls/IconButton.tsx'
import { ChevronIcon } from '../icons.tsx'

export interface DetailFrameProps {
  label: string
  /** The back button shows only while the detail covers the list. */
  onBack: () => void
  /** Used to move the focus into the detail. */
  frameRef?: Ref<HTMLElement>
  /** The first child is the title, which shares its line with the back button. */
  children: ReactNode
}

export function DetailFrame({ label, onBack, frameRef, children }: DetailFrameProps) {
  const { t } = useTranslation('keychain')
  const [head, ...rest] = Children.toArray(children)
  return (
    <section
      ref={frameRef}
      aria-label={label}
      tabIndex={-1}
      className="flex min-h-0 flex-1 flex-col gap-5 overflow-y-auto p-4 outline-none"
    >
      <div className="flex items-start gap-1">
        <IconButton label={t('detail.back')} className="-ml-2 @wide/main:hidden" onClick={onBack}>
          <ChevronIcon direction="left" />
        </IconButton>
        <div className="min-w-0 flex-1">{head}</div>
      </div>
      {rest}
    </section>
  )
}
