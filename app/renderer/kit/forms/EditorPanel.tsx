import type { ReactNode } from 'react'
import { useTranslation } from 'react-i18next'
import { Button } from '../controls/Button.tsx'
import { type DialogProps, type RequestClose, useRequestClose } from '../layers/Dialog.tsx'
import { SidePanel } from '../layers/SidePanel.tsx'
import { StaleNotice, type StaleNoticeProps } from './StaleNotice.tsx'
import { VaultNote } from './VaultNote.tsx'
import { ViewOnlyNotice } from './ViewOnlyNotice.tsx'

export interface EditorPanelProps extends Pick<DialogProps, 'open' | 'onOpenChange' | 'title' | 'dirty'> {
  viewOnly?: boolean
  /** The vault of what is edited, unless the form has a field for it. */
  vaultId?: string
  /** The version of a stored record that the form began with, and what saving would make of it. */
  edit?: StaleNoticeProps | undefined
  /** Renders a `FullForm` or a `Wizard`. `cancel` closes the panel, after a confirmation if it is dirty. */
  children: (cancel: RequestClose) => ReactNode
}

export function EditorPanel({ viewOnly = false, vaultId, edit, children, ...panel }: EditorPanelProps) {
  const { t } = useTranslation()
  return (
    <SidePanel
      {...panel}
      footer={
        viewOnly && (
          <Button variant="primary" onClick={() => panel.onOpenChange(false)}>
            {t('actions.close')}
          </Button>
        )
      }
    >
      {viewOnly ? <ViewOnlyNotice /> : vaultId && <VaultNote vaultIds={[vaultId]} use="save" />}
      {!viewOnly && edit && <StaleNotice {...edit} />}
      <fieldset
        disabled={viewOnly}
        data-view-only={viewOnly || undefined}
        role={viewOnly ? undefined : 'none'}
        className="flex min-h-0 min-w-0 flex-1 flex-col"
      >
        <Content draw={children} />
      </fieldset>
    </SidePanel>
  )
}

function Content({ draw }: { draw: EditorPanelProps['children'] }) {
  return draw(useRequestClose())
}
