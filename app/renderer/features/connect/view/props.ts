import type { KeyboardEvent } from 'react'
import type { ConnectScreenView } from '../../../workspace/connect-progress.ts'
import type { PassageProps } from '../passage/Passage.tsx'
import type { FailureAction } from '../texts/failure.ts'

/** Props that the owner of a connect screen passes. */
export interface ConnectOwnerProps extends Pick<PassageProps, 'color'> {
  /** The progress id, which selects the questions and the log. */
  id: string
  /** A page fills the pane; an overlay is a card over the pane's content, which stays visible. */
  variant: 'page' | 'overlay'
  /** Whether the pane has the focus. Only then does the view move it. */
  active: boolean
  /** Whether the owner can carry out an action other than "retry". */
  can: (action: FailureAction) => boolean
  onAction: (action: FailureAction, jumpHostId?: string) => void
  onCancel: () => void
  /** If given, a failed view has a Close button. */
  onClose?: () => void
  /** Offers a typed key to the owner, who returns true to handle it. */
  onType?: (event: KeyboardEvent) => boolean
  /** More buttons for a failed view. */
  extra?: { label: string; run: () => void }[]
}

export interface ConnectViewProps extends ConnectOwnerProps, ConnectScreenView, Pick<PassageProps, 'host'> {
  onSkip: () => void
}
