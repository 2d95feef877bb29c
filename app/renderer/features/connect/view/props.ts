import type { KeyboardEvent } from 'react'
import type { ConnectScreenView } from '../../../workspace/connect-progress.ts'
import type { PassageProps } from '../passage/Passage.tsx'
import type { FailureAction } from '../texts/failure.ts'

/** What the owner of a connect screen tells it, and hears from it. */
export interface ConnectOwnerProps extends Pick<PassageProps, 'color'> {
  /** The progress id, which selects the questions and the log. */
  id: string
  /** A page fills the pane; an overlay is a card through whose veil the pane's content shows. */
  variant: 'page' | 'overlay'
  /** The pane has the focus: only then does the view move it. */
  active: boolean
  /** Whether the owner can carry out a way on other than "retry". */
  can: (action: FailureAction) => boolean
  onAction: (action: FailureAction, jumpHostId?: string) => void
  onCancel: () => void
  /** With it, a failed view offers Close. */
  onClose?: () => void
  /** Offers a typed key to the owner, who returns true to take it. */
  onType?: (event: KeyboardEvent) => boolean
  /** Further buttons of a failed view. */
  extra?: { label: string; run: () => void }[]
}

export interface ConnectViewProps extends ConnectOwnerProps, ConnectScreenView, Pick<PassageProps, 'host'> {
  onSkip: () => void
}
