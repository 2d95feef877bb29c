import { replaceEqualDeep } from '@tanstack/react-query'
import { create } from 'zustand'
import type { SettingsPatch, SettingsView } from '#contract/ipc/views/settings'
import { messageOf } from '#core-model/errors'
import { createLogger } from '#core-model/logger'
import { invoke, on } from '../bridge.ts'

/** Filled in by the build. */
declare const DEFAULT_SETTINGS: SettingsView

const logger = createLogger('settings')

interface SettingsStore {
  /** A copy of the main process's record. Only what changed is a new object, so readers may compare by identity. */
  settings: SettingsView
  /** The first request has ended, one way or the other. */
  loaded: boolean
  /** These are the stored settings, not the defaults that stand in after a failed request. */
  isStored: boolean
}

export const useSettings = create<SettingsStore>(() => ({ settings: DEFAULT_SETTINGS, loaded: false, isStored: false }))

export const useSetting = <Key extends keyof SettingsView>(key: Key): SettingsView[Key] =>
  useSettings(({ settings }) => settings[key])

export const currentSettings = (): SettingsView => useSettings.getState().settings

/** Never fails: under the lock, for instance, the window runs on what it has. */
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

/** The window never shows a value that the main process has not accepted. */
export async function patchSettings(patch: SettingsPatch): Promise<SettingsView> {
  return adopt(await invoke('settings.set', { patch }))
}

/**
 * Calls `apply` once the stored settings are here, and again whenever one of the named ones changes. The defaults that
 * stand in under the lock would undo the language and the look that a window remembers from its last start.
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
