import { replaceEqualDeep } from '@tanstack/react-query'
import { create } from 'zustand'
import type { SettingsPatch, SettingsView } from '#contract/ipc/views/settings'
import { messageOf } from '#core-model/errors'
import { createLogger } from '#core-model/logger'
import { invoke, on } from '../bridge.ts'

/** Defined by the build. */
declare const DEFAULT_SETTINGS: SettingsView

const logger = createLogger('settings')

interface SettingsStore {
  /** A copy of the main process's settings. Unchanged values keep their identity. */
  settings: SettingsView
  /** Whether the first request has ended, successfully or not. */
  loaded: boolean
  /** Whether these are the stored settings, and not the defaults that are used after an error. */
  isStored: boolean
}

export const useSettings = create<SettingsStore>(() => ({ settings: DEFAULT_SETTINGS, loaded: false, isStored: false }))

export const useSetting = <Key extends keyof SettingsView>(key: Key): SettingsView[Key] =>
  useSettings(({ settings }) => settings[key])

export const currentSettings = (): SettingsView => useSettings.getState().settings

/** Never fails: if the request is refused, as while locked, the window uses what it has. */
export async function loadSettings(): Promise<SettingsView> {
  try {
    return adopt(await invoke('settings.get'))
  } catch (error) {
    logger.warn('settings.get failed; using defaults', { error: messageOf(error) })
    useSettings.setState({ loaded: true })
    return currentSettings()
  }
}

export const subscribeSettings = (): (() => void) => on('settings.changed', adopt)

/** The window only shows values that the main process has accepted. */
export async function patchSettings(patch: SettingsPatch): Promise<SettingsView> {
  return adopt(await invoke('settings.set', { patch }))
}

/**
 * Calls `apply` when the stored settings have arrived, and again whenever one of the given keys changes. Never with the
 * defaults, which would reset the language and look that the window remembers from its last start.
 */
export function followSettings(keys: (keyof SettingsView)[], apply: (settings: SettingsView) => void): () => void {
  if (useSettings.getState().isStored) apply(currentSettings())
  return useSettings.subscribe(({ settings, isStored }, before) => {
    if (isStored && (!before.isStored || keys.some((key) => settings[key] !== before.settings[key]))) apply(settings)
  })
}

function adopt(received: SettingsView): SettingsView {
  const settings = replaceEqualDeep(currentSettings(), received)
  useSettings.setState({ settings, loaded: true, isStored: true })
  return settings
}
