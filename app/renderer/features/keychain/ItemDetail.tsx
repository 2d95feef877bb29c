/*
 * Lays out the detail pane that keychain items share: title with vault badge, an optional edit
 * button, a row of actions and then the content given as children. The caller supplies all texts
 * and actions, so nothing here depends on the type of the item. `KeyLink` is a separate small
 * piece for a link inside such a pane.
 */
import type { ReactNode } from 'react'
import { useTranslation } from 'react-i18next'
import { Button } from '../../kit/controls/Button.tsx'
import { HelpText } from '../../kit/display/HelpText.tsx'
import { VaultBadge } from '../../kit/display/VaultBadge.tsx'
import { ViewOnlyNotice } from '../../kit/forms/ViewOnlyNotice.tsx'
import type { ActionEntry } from '../../kit/layers/menu-entries.ts'
import { DetailActions } from '../../kit/screens/DetailActions.tsx'
import { DetailFrame } from '../../kit/screens/DetailFrame.tsx'
import { DetailTitle } from '../../kit/screens/DetailTitle.tsx'
import type { KeychainActions } from './actions.ts'

/** The props of every detail pane. */
export interface DetailProps {
  actions: KeychainActions
  /**
   * Only adds the notice in `ItemDetail`. The edit button and the actions are shown as given, so a
   * caller has to leave out those that must not be offered.
   */
  readOnly: boolean
}

interface ItemDetailProps extends DetailProps {
  vaultId: string
  title: string
  subtitle: string
  /** Shown beside the title. */
  edit?: ActionEntry
  /**
   * The entry with the id `install`, if there is one, is named to `DetailActions` as the primary
   * one.
   */
  buttons: readonly ActionEntry[]
  children: ReactNode
}

export function ItemDetail({ vaultId, title, subtitle, edit, buttons, actions, readOnly, children }: ItemDetailProps) {
  const { t } = useTranslation('keychain')
  return (
    <DetailFrame label={t('detail.pane', { label: title })} onBack={actions.back}>
      <div className="flex items-start gap-3">
        <div className="min-w-0 flex-1">
          <DetailTitle title={title} badges={<VaultBadge vaultId={vaultId} always />}>
            <HelpText>{subtitle}</HelpText>
          </DetailTitle>
        </div>
        {edit && (
          <Button size="sm" onClick={() => edit.onSelect()}>
            {edit.label}
          </Button>
        )}
      </div>
      <DetailActions actions={buttons} primaryId="install" />
      {readOnly && <ViewOnlyNotice />}
      {children}
    </DetailFrame>
  )
}

/**
 * A long label is cut off with an ellipsis instead of widening the pane, which takes both
 * `max-w-full` on the button and `truncate` on the text.
 */
export function KeyLink({ label, onClick }: { label: string; onClick: () => void }) {
  return (
    <Button variant="link" size="inline" className="-my-1 max-w-full" onClick={onClick}>
      <span className="truncate">{label}</span>
    </Button>
  )
}
