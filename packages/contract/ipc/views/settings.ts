import type { z } from 'zod'
import { settingsSchema } from '#core-model/settings'
import { patchOf } from '#core-model/synced-settings'

/** The settings that a window changes. An absent one stays as it is, a name that is no setting is refused. */
const patch = patchOf(settingsSchema.shape).strict()
export type SettingsPatch = z.infer<typeof patch>
export const SettingsPatch: z.ZodType<SettingsPatch, z.input<typeof patch>> = patch
