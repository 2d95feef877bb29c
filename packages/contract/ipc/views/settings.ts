import type { z } from 'zod'
import { settingsSchema } from '#core-model/settings/settings'
import { AppLockConfig } from '#core-model/settings/settings-records'
import { patchOf } from '#core-model/settings/synced-settings'

/** The settings that a window changes. Omitted ones keep their values, and unknown names are refused. */
const patch = patchOf(settingsSchema.shape).strict()
export type SettingsPatch = z.infer<typeof patch>
export const SettingsPatch: z.ZodType<SettingsPatch, z.input<typeof patch>> = patch

/** The settings as windows receive them. The schema omits the lock's hash, so it is never sent. */
const view = settingsSchema.extend({
  'security.appLock': AppLockConfig.pick({ enabled: true }).default({ enabled: false }),
})
export type SettingsView = z.infer<typeof view>
export const SettingsView: z.ZodType<SettingsView, z.input<typeof view>> = view
