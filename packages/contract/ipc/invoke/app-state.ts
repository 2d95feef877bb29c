import { z } from 'zod'
import { OpenTabs } from '#core-model/settings/settings-records'
import { type InvokeTable, Nothing, UInt } from '../conventions.ts'
import { SettingsPatch, SettingsView } from '../views/settings.ts'

/** The application's own state: its settings, the last session, and the terminal's background image. */
export const appStateInvokes = {
  'settings.get': { in: Nothing, out: SettingsView },
  'settings.set': { in: z.object({ patch: SettingsPatch }), out: SettingsView },
  'workspace.saveLastSession': { in: z.object({ layout: OpenTabs }), out: Nothing },
  'workspace.loadLastSession': { in: Nothing, out: OpenTabs.nullable() },
  'clipboard.writeSecret': { in: z.object({ text: z.string() }), out: Nothing },
  'terminalBackground.choose': {
    in: Nothing,
    out: z.discriminatedUnion('status', [
      z.object({ status: z.literal('canceled') }),
      z.object({ status: z.literal('set'), width: UInt, height: UInt }),
      z.object({
        status: z.literal('refused'),
        reason: z.enum(['unreadable', 'tooLarge', 'notImage', 'tooManyPixels']),
      }),
    ]),
  },
  'terminalBackground.get': {
    in: Nothing,
    out: z.object({ dataUrl: z.string(), width: UInt, height: UInt }).nullable(),
  },
  'terminalBackground.clear': { in: Nothing, out: Nothing },
} satisfies InvokeTable
