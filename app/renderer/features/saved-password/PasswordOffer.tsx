import { KeyRound } from 'lucide-react'
import { type MouseEvent, useLayoutEffect, useRef } from 'react'
import { useTranslation } from 'react-i18next'
import type { PaneSlotProps } from '../../frame/registry.ts'
import { icon } from '../../kit/icons.tsx'
import type { TerminalPane } from '../../workspace/panes.ts'
import { followCursor } from '../../workspace/runtime/follow-cursor.ts'
import { acceptOffer, usePasswordOffers } from './offer.ts'

const PasswordIcon = icon(KeyRound)

export function PasswordOffer({ pane }: PaneSlotProps) {
  const offer = usePasswordOffers(({ offers }) => offers[pane.paneId])
  return offer && offer !== 'checking' && <Popup pane={pane} isSelected={offer === 'selected'} />
}

function Popup({ pane: { paneId, title }, isSelected }: { pane: TerminalPane; isSelected: boolean }) {
  const { t } = useTranslation('terminal')
  const popup = useRef<HTMLDivElement>(null)
  useLayoutEffect(() => followCursor(paneId, popup.current!), [paneId])

  function accept(event: MouseEvent): void {
    // Keeps the focus in the terminal.
    event.preventDefault()
    if (event.button === 0) acceptOffer(paneId)
  }

  return (
    <div
      ref={popup}
      className="absolute w-max max-w-[min(28rem,100%-0.5rem)] rounded-lg border bg-raised p-1 shadow-floating"
    >
      <div role="listbox" aria-label={t('autocomplete.label')} aria-live="polite">
        <div
          role="option"
          aria-selected={isSelected}
          onMouseDown={accept}
          className="flex h-control-sm items-center gap-2 rounded-md px-2 hover:bg-hover aria-selected:bg-primary-surface aria-selected:text-primary"
        >
          <PasswordIcon className="size-3.5" />
          <span className="whitespace-nowrap">{t('autocomplete.savedPassword')}</span>
          <span className="truncate text-sm text-muted">{title}</span>
        </div>
      </div>
      <p className="truncate px-2 pt-1 text-xs text-subtle">{t('autocomplete.hint')}</p>
    </div>
  )
}
