/*
 * Connects windows to the import and export of other programs' formats. Previews and known_hosts
 * imports run under an importId in container.imports, and import.cancel aborts the run with the
 * same id. An import is first previewed, then committed by its previewId with the person's
 * choices. Exports write only to a path that a save dialog has granted to the window.
 */
import { unlessCancelled } from '#sessions/connect/cancel'
import { tailscaleDevices } from '#import/cloud/tailnet'
import { loginName } from '#import/ssh-config/login-name'
import { refusePlaintextExport } from '#services/account/team-rules'
import type { AppContainer } from '../container/container.ts'
import { expandHome } from '../disk/read-chosen.ts'
import { writeChosenFile } from '../disk/write-chosen.ts'
import { previewImport } from '../import/preview.ts'
import { isOwnKnownHosts, readText } from '../import/readers.ts'
import { runTool } from '../import/run-tool.ts'
import type { Router } from '../ipc/router.ts'

/** Import and export of other programs' formats. */
export function registerImportHandlers(router: Router, container: AppContainer): void {
  const { home, platform, fetch } = container.options
  const { imports } = container

  router.handle('import.preview', async ({ importId, ...request }) => {
    // The signal is used twice: previewImport can stop its own work, and unlessCancelled ends the
    // wait at once even where that work does not look at the signal.
    const preview = await imports.run(importId, (signal) =>
      unlessCancelled(previewImport(container, request, signal), signal),
    )
    return { ...preview, knownHostKeys: preview.draft.knownHosts.length }
  })
  router.handle('import.commit', ({ previewId, choices }) => container.app.importer.commit(previewId, choices))
  router.handle('import.cancel', ({ importId }) => imports.cancel(importId))
  router.handle('knownHosts.importFile', ({ importId, path, vaultId, extras }) =>
    imports.run(importId, async (signal) => {
      const { knownHosts, vaults } = container.app
      // Only the reading is wrapped; importFile receives the signal itself through the options.
      const text = await unlessCancelled(readText(expandHome(path, home), platform), signal)
      const options = { allowed: extras, isOwn: isOwnKnownHosts(path, home), signal }
      return knownHosts.importFile(text, vaultId ?? (await vaults.personal()).id, options)
    }),
  )
  router.handle('tailscale.devices', async (input) => ({
    devices: await tailscaleDevices(input, { exec: runTool, fetch, platform }),
    loginName: loginName(),
  }))

  for (const format of ['sshConfig', 'csv'] as const)
    router.handle(`export.${format}`, async ({ vaultId, path }, { senderId }) => {
      // Comes first, so that an export which the team's rules refuse does not use up the window's
      // grant for the path.
      await refusePlaintextExport(container.app, vaultId ? [vaultId] : undefined)
      const file = container.saveGrants.take(senderId, path)
      const linked = (await container.sshConfig.state()).hosts
      // Maps host ids to the proxy commands from the linked ssh config, for the exporter to use.
      const proxyCommands = new Map(linked.map(({ hostId, proxyCommand }) => [hostId, proxyCommand]))
      await writeChosenFile(container, file, await container.app.exporter[format]({ vaultId, proxyCommands }))
    })
}
