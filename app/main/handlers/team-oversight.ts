/*
 * Passes requests about a team's oversight to the account, and writes reports and the audit log to
 * files. Each write needs the grant that `dialog.saveFile` has left for the same sender and path.
 * The two report exports check the grant first and take it just before writing, while the audit
 * export takes it at the start.
 */
import { stat } from 'node:fs/promises'
import { internalError } from '#core-model/errors'
import { reportPage } from '../account/report-page.ts'
import { fetchSamlMetadata } from '../account/saml-metadata.ts'
import { withVaultNames } from '../account/vault-names.ts'
import type { AppContainer } from '../container/container.ts'
import { writeChosenFile } from '../disk/write-chosen.ts'
import type { Router } from '../ipc/router.ts'
import type { ShellDeps } from './shell-deps.ts'

export function registerTeamOversightHandlers(router: Router, container: AppContainer, shell: ShellDeps): void {
  const account = () => container.app.account
  const { saveGrants } = container

  router.handle('teams.chain', ({ teamId }) => account().teamChainStatus(teamId))
  router.handle('teams.proposals', ({ teamId }) => account().teamProposals(teamId))
  router.handle('teams.proposals.propose', ({ teamId, op }) => account().proposeTeamChange(teamId, op))
  router.handle('teams.proposals.resolve', ({ teamId, proposalId, accept }) =>
    account().resolveTeamProposal(teamId, proposalId, accept),
  )

  router.handle('teams.reports', ({ teamId, ids }) => account().teamReports(teamId, ids))
  router.handle('teams.reports.exportCsv', async ({ teamId, report, path, csv }, { senderId }) => {
    // `check` leaves the grant in place, so an export that fails before `take` can be repeated
    // without another dialog. The export is recorded before the file is written: if recording
    // fails, there is no file.
    saveGrants.check(senderId, path)
    await account().recordReportExport(teamId, report, 'csv')
    await writeChosenFile(container, saveGrants.take(senderId, path), csv)
    return { bytes: Buffer.byteLength(csv) }
  })
  router.handle('teams.reports.exportPdf', async ({ teamId, report, path, document }, { senderId }) => {
    saveGrants.check(senderId, path)
    const teams = await account()['teams.list']()
    // Stops before the costly printing if the account is not in the team.
    if (!teams.some(({ id }) => id === teamId))
      throw internalError('NOT_FOUND', 'This account is not in this team', { teamId })
    const pdf = await shell.desktop.printPdf(reportPage(document), { landscape: true })
    // Comes after printing, so a report that could not be printed is not recorded as exported.
    await account().recordReportExport(teamId, report, 'pdf')
    await writeChosenFile(container, saveGrants.take(senderId, path), pdf)
    return { bytes: pdf.length }
  })

  router.handle('teams.audit', ({ teamId: id, ...query }) => account()['teams.audit.get']({ id }, query))
  router.handle('teams.audit.export', async ({ teamId, path, ...query }, { senderId }) => {
    // Uses up the grant even if the export fails later; the person then has to choose the file
    // again.
    const file = saveGrants.take(senderId, path)
    const names = new Map((await container.app.vaults.list()).map(({ id, name }) => [id, name]))
    // The export is requested before `writeChosenFile` is called, so a refusal by the server
    // leaves the file untouched.
    await writeChosenFile(container, file, withVaultNames(await account().exportTeamAudit(teamId, query), names))
    // Measured on the finished file, so that it includes the vault names added on the way.
    return { bytes: (await stat(file)).size }
  })

  router.handle('teams.digest.get', ({ teamId }) => account().teamDigest(teamId))
  router.handle('teams.digest.set', ({ teamId, frequency }) => account().setTeamDigest(teamId, frequency))
  router.handle('teams.saml.get', ({ teamId }) => account().teamSaml(teamId))
  router.handle('teams.saml.set', ({ teamId, ...settings }) => account().setTeamSaml(teamId, settings))
  router.handle('teams.saml.remove', ({ teamId }) => account().removeTeamSaml(teamId))
  router.handle('teams.saml.fetchMetadata', async ({ url }) => ({
    xml: await fetchSamlMetadata(url, container.options.fetch),
  }))
}
