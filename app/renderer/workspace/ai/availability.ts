import { type AiAvailability, aiAvailability } from '#core-model/ai/ai-endpoint'
import { currentSettings, useSettings } from '../../state/settings.ts'

/** By the settings alone: what teams forbid, the main process refuses. */
export const aiState = (): AiAvailability['state'] => aiAvailability(currentSettings()).state

export const useAiState = (): AiAvailability['state'] => useSettings(({ settings }) => aiAvailability(settings).state)
