import { useTranslation } from 'react-i18next'
import { Tabs } from '../../kit/controls/Tabs.tsx'
import { HelpText } from '../../kit/display/HelpText.tsx'
import { dialogOpen } from '../../kit/layers/key-target.ts'
import { SidePanel } from '../../kit/layers/SidePanel.tsx'
import { insertAiCommand } from '../../workspace/ai/insert-command.ts'
import { type AiPanel as AiPanelRecord, showAiPanel } from '../../workspace/ai/panel.ts'
import { focusTerminal } from '../../workspace/runtime/runtimes.ts'
import { AiAsk } from './AiAsk.tsx'
import { AiCommandWriter } from './AiCommandWriter.tsx'

export function AiPanel(panel: AiPanelRecord) {
  const { paneId, tab, selection, request } = panel
  const { t } = useTranslation('terminal')

  function insert(command: string): void {
    showAiPanel(null)
    insertAiCommand(paneId, command)
  }

  return (
    <SidePanel
      open
      onOpenChange={() => showAiPanel(null)}
      title={t('ai.title')}
      onCloseAutoFocus={(event) => {
        event.preventDefault()
        // Several lines open a dialog, which then has the focus.
        if (!dialogOpen()) focusTerminal(paneId)
      }}
    >
      <Tabs
        aria-label={t('ai.tabs')}
        value={tab}
        onValueChange={(value) => showAiPanel({ ...panel, tab: value })}
        items={[
          {
            value: 'command',
            label: t('ai.writeCommand'),
            content: (
              <div className="flex flex-col gap-4">
                <HelpText>{t('ai.writeDesc')}</HelpText>
                <AiCommandWriter initialRequest={request} onInsert={insert} />
              </div>
            ),
          },
          {
            value: 'ask',
            label: t('ai.askQuestion'),
            content: (
              <div className="flex flex-col gap-4">
                <HelpText>{t('ai.askDesc')}</HelpText>
                <AiAsk selection={selection} />
              </div>
            ),
          },
        ]}
      />
    </SidePanel>
  )
}
