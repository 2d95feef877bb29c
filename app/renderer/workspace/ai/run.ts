import { openSettingsSection } from '../../frame/navigation.ts'
import { getController } from '../runtime/runtimes.ts'
import { aiState } from './availability.ts'
import { type AiTool, showAiPanel } from './panel.ts'

/** Opens an AI tool for a terminal, or the settings if AI is not set up. Returns false when AI is off. */
export function runAi(paneId: string, tab: AiTool): boolean {
  const state = aiState()
  if (state === 'needs-setup') openSettingsSection('ai')
  else if (state === 'ready') showAiPanel({ paneId, tab, selection: getController(paneId)?.getSelection() ?? '' })
  return state !== 'off'
}
