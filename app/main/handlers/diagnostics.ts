/*
 * Takes log records from windows and puts together a text about the program, its surroundings and
 * its settings. Log records are sent without an answer, while opening the log folder and getting
 * the text are requests that are answered.
 */
import { diagnosticsSettings } from '#core-model/settings/settings'
import { VERSION } from '#core-model/version'
import type { AppContainer } from '../container/container.ts'
import { backendOrReason } from '../context/secure-storage.ts'
import type { Router } from '../ipc/router.ts'
import { rendererSettings } from '../ipc/secret-mask.ts'
import type { ShellDeps } from './shell-deps.ts'

export function registerDiagnosticsHandlers(router: Router, container: AppContainer, shell: ShellDeps): void {
  router.onSend('log.write', ({ records }) => {
    // The name comes after the spread and so replaces the record's own: ipc is written as
    // renderer:ipc.
    for (const record of records) shell.appLog.write({ ...record, name: `renderer:${record.name}` })
  })
  router.handle('log.openFolder', () => shell.openLogFolder())
  router.handle('diagnostics.get', () => ({ text: buildDiagnostics(container, shell) }))
}

/** Text that a person can paste into a request for help. The router refuses the request while locked. */
function buildDiagnostics(container: AppContainer, { system, core, appLog }: ShellDeps): string {
  const { secureStorage } = container.options
  // Without capabilities even the brackets are left out.
  const capabilities = core.capabilities.length > 0 ? ` (${core.capabilities.toSorted().join(', ')})` : ''
  // The settings are first brought into the form that windows get, and the empty last item ends
  // the text with a line break.
  return [
    `Velmarch ${VERSION}`,
    `Platform: ${system.platform} ${system.arch} (${system.osRelease})`,
    ['browser', 'node'].map((part) => `${part} ${system.versions[part] ?? '?'}`).join(', '),
    `Core: ${core.coreVersion ?? 'not started'}${capabilities}`,
    `Secret storage: ${secureStorage.available ? 'system keychain' : 'passphrase'} (${backendOrReason(secureStorage)})`,
    `Log folder: ${appLog.dir}`,
    `Settings: ${diagnosticsSettings(rendererSettings(container.app.settings.get()))}`,
    '',
  ].join('\n')
}
