/*
 * Builds the AI part of a terminal's menu from the current AI state: a single setup entry while
 * setup is needed, otherwise one entry for writing a command and one for asking. Choosing an entry
 * calls `runAi` for the pane.
 */
import { i18n } from '../../i18n/i18n.ts'
import type { MenuEntry } from '../../kit/layers/menu-entries.ts'
import { aiState } from '../../workspace/ai/availability.ts'
import type { AiTool } from '../../workspace/ai/panel.ts'
import { runAi } from '../../workspace/ai/run.ts'

/** The AI actions for a terminal, after a separator. */
export function aiMenuEntries(paneId: string): MenuEntry[] {
  const state = aiState()
  // Returns before the separator, which would otherwise stand there with nothing below it.
  if (state === 'off') return []
  const entry = (id: string, label: string, tool: AiTool, description?: string): MenuEntry => ({
    id,
    label,
    description,
    onSelect: () => runAi(paneId, tool),
  })
  return [
    { id: 'ai-sep', type: 'separator' },
    ...(state === 'needs-setup'
      ? [entry('ai-setup', i18n.t('terminal:ai.setupEntry'), 'command')]
      : [
          entry('ai-write', i18n.t('terminal:ai.writeMenu'), 'command', i18n.t('terminal:ai.writeDesc')),
          entry('ai-ask', i18n.t('terminal:ai.askMenu'), 'ask', i18n.t('terminal:ai.askDesc')),
        ]),
  ]
}
