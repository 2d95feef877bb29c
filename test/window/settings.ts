/*
 * Opens the settings window on one category, with a simulated main process that keeps saved
 * values.
 */
import { expect } from 'vitest'
import { page } from 'vitest/browser'
import { type Settings, defaultSettings } from '#core-model/settings/settings'
import type { CategoryId } from '../../app/renderer/features/settings/categories.ts'
import '../../app/renderer/features/settings/index.ts'
import { openSettingsSection } from '../../app/renderer/frame/navigation.ts'
import type { Answers } from './bridge.ts'
import { openWindow } from './frame.tsx'

/** Opens a page of the settings. `stored` has the main process's settings, which every save updates. */
export async function openSettings(category: CategoryId, answers: Answers = {}, initial: Partial<Settings> = {}) {
  // Made anew for each call, so saved values do not reach the next test. Both handlers share this
  // one object, and a read after a save sees the patch.
  const stored = { ...defaultSettings(), ...initial }
  const main = await openWindow({
    'settings.get': () => stored,
    'settings.set': ({ patch }) => Object.assign(stored, patch),
    ...answers,
  })
  openSettingsSection(category)
  // Navigation renders later; two top headings in the main area show that the section is there.
  await expect.poll(() => page.getByRole('main').getByRole('heading', { level: 1 }).length).toBe(2)
  return { ...main, stored }
}
