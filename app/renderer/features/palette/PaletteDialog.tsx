/*
 * Shows the palette as a modal dialog and defines the way out of it. A dismissal and a chosen
 * entry both end in `closeThen`, which `PaletteSearch` receives as a prop: it unmounts the dialog,
 * gives the focus back and only then runs the entry. Radix's own return of the focus is cancelled,
 * since it would compete with that order.
 */
import { Dialog } from 'radix-ui'
import { useState } from 'react'
import { flushSync } from 'react-dom'
import { useTranslation } from 'react-i18next'
import { isEscapeTaken } from '../../kit/layers/escape.ts'
import { noteFocus } from '../../kit/layers/focus.ts'
import { notifyPaneLimit } from '../../workspace/notices.ts'
import type { PaletteMode } from './entries.ts'
import { PaletteSearch } from './PaletteSearch.tsx'

interface PaletteDialogProps {
  mode: PaletteMode
  hasTerminals: boolean
  onClose: () => void
}

export function PaletteDialog({ mode, hasTerminals, onClose }: PaletteDialogProps) {
  const { t } = useTranslation('palette')
  // Noted on the first render, before the search field takes the focus.
  const [openers] = useState(noteFocus)
  const title = t(mode === 'new-tab' ? 'newTab.title' : 'title')

  /** The focus returns to its previous place before anything runs, so that the action can move it. */
  function closeThen(run?: () => unknown): void {
    // Unmounts now rather than in a later render. An entry may open the palette again, as
    // "tab.new" does, and closing after it would shut the new one.
    flushSync(onClose)
    openers.find(({ isConnected }) => isConnected)?.focus()
    try {
      run?.()
    } catch (error) {
      // Only a synchronous throw gets here, because the promise that a `run` may return is not
      // awaited.
      notifyPaneLimit(error)
    }
  }

  return (
    <Dialog.Root open onOpenChange={() => closeThen()}>
      <Dialog.Portal>
        <Dialog.Overlay className="fixed inset-x-0 top-titlebar bottom-0 z-dialog flex items-start justify-center bg-overlay p-4 pt-[10vh]">
          <Dialog.Content
            aria-describedby={undefined}
            onEscapeKeyDown={(event) => isEscapeTaken(event) && event.preventDefault()}
            onCloseAutoFocus={(event) => event.preventDefault()}
            className="flex max-h-full w-[38rem] max-w-full flex-col overflow-hidden rounded-xl border bg-raised shadow-dialog outline-none"
          >
            <Dialog.Title className="sr-only">{title}</Dialog.Title>
            <PaletteSearch mode={mode} hasTerminals={hasTerminals} title={title} closeThen={closeThen} />
          </Dialog.Content>
        </Dialog.Overlay>
      </Dialog.Portal>
    </Dialog.Root>
  )
}
