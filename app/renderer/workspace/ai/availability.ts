import { type AiAvailability, aiAvailability } from '#core-model/ai/ai-endpoint'
import { currentSettings, useSettings } from '../../state/settings.ts'

/** Depends only on the settings. The main process also refuses what a team forbids. */
export const aiState = (): AiAvailability['state'] => aiAvailability(currentSettings()).state

export const useAiState = (): AiAvailability['state'] => useSettings(({ settings }) => aiAvailability(settings).state)
