import type { Settings } from '#core-model/settings/settings'
import { reportError } from '../../../kit/layers/toast.ts'
import { patchSettings, useSettings } from '../../../state/settings.ts'

export type HostsView = Settings['hostsView']

/** Updates the screen at once, and keeps the choice even if saving it fails. */
export function patchHostsView(patch: Partial<Pick<Settings, 'hostsSort' | 'hostsView' | 'hostsGroupByTag'>>): void {
  useSettings.setState(({ settings }) => ({ settings: { ...settings, ...patch } }))
  patchSettings(patch).catch(reportError)
}
