/*
 * Puts a header above an area that scrolls on its own, so that the header stays in view. The
 * children share one centred column of limited width with the hint that `HelpHintScope` passes in,
 * which comes last.
 */
import type { ReactNode } from 'react'
import { HelpHintScope } from '../help/HelpHint.tsx'
import { ScreenHeader, type ScreenHeaderProps } from './ScreenHeader.tsx'

export interface PageFrameProps extends Pick<
  ScreenHeaderProps,
  'title' | 'actions' | 'toolbar' | 'onBack' | 'backLabel'
> {
  children: ReactNode
}

/** A page of the settings or the account: groups below each other, with a fixed header. */
export function PageFrame({ children, ...header }: PageFrameProps) {
  // The stable gutter reserves the scroll bar's width, so the column does not shift sideways when
  // the content becomes too high.
  return (
    <div className="flex size-full min-w-0 flex-col">
      <ScreenHeader {...header} contained />
      <div className="relative min-h-0 flex-1 overflow-y-auto p-4 [scrollbar-gutter:stable]">
        <HelpHintScope>
          {(hint) => (
            <div className="mx-auto flex max-w-content flex-col gap-5">
              {children}
              {hint}
            </div>
          )}
        </HelpHintScope>
      </div>
    </div>
  )
}
