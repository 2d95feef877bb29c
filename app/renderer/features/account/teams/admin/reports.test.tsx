import { expect, test } from 'vitest'
import { page } from 'vitest/browser'
import { REPORT_COLUMNS, type ReportId, type TeamReport } from '#core-model/account/team-reports'
import { internalError } from '#core-model/errors'
import { seriousFindings } from '../../../../../../test/window/axe.ts'
import { BEN, TEAM, TEAM_ID, openTeamPart } from '../../../../../../test/window/team.tsx'
import { refreshTeams } from '../team-queries.ts'
import { TeamReportsTab } from './TeamReportsTab.tsx'

const button = (name: string) => page.getByRole('button', { name, exact: true })
const says = (text: string | RegExp) => expect.element(page.getByText(text).first()).toBeVisible()

const report = (id: ReportId, parts: Partial<TeamReport> = {}): TeamReport => ({
  id,
  teamId: TEAM_ID,
  generatedAt: Date.UTC(2026, 2, 9, 23, 59),
  columns: [...REPORT_COLUMNS[id]],
  rows: [],
  notes: [],
  ...parts,
})

test('a report is exported as shown, and no cell is a formula', async () => {
  let path = '/tmp/headroom.csv'
  const main = await openTeamPart((team) => <TeamReportsTab team={team} />, {
    'teams.list': () => [{ ...TEAM, name: 'Büro Nord' }],
    'teams.reports': () => [
      report('headroom', {
        rows: [
          { cells: { metric: '=cmd()', used: 12_345, cap: 20_000, percent: 61.725, by: BEN }, highlight: true },
          { cells: { metric: 'say "a, b"' }, highlight: false },
        ],
        notes: [
          { code: 'splitView', args: { devices: 1 } },
          { code: 'sizeWarning', args: { percent: 93, cause: 'deletedVaults' } },
        ],
      }),
      report('mfa'),
    ],
    'dialog.saveFile': () => ({ canceled: path === '', path }),
    'teams.reports.exportCsv': ({ csv }) => ({ bytes: csv.length }),
    'teams.reports.exportPdf': () => {
      throw internalError('REPORT_TOO_LARGE', 'refused')
    },
  })
  await says('Nothing to report.')
  await page.getByRole('combobox', { name: 'Report' }).click()
  await page.getByRole('option', { name: 'Statement headroom' }).click()
  await says(/^1 device reports a split view/)
  await says(/mostly the entries of deleted vaults/)
  await expect.element(page.getByRole('row').nth(1)).toHaveTextContent('Needs attention: =cmd()12,34520,00061.7 %Ben')
  expect(await seriousFindings()).toEqual([])

  await button('Export CSV').click()
  await says('Report exported')
  expect(main.asked('dialog.saveFile')[0]!.defaultPath).toBe('B-ro-Nord-headroom-2026-03-09.csv')
  const [exported] = main.asked('teams.reports.exportCsv')
  expect(exported!.csv.split('\r\n')).toEqual([
    'Measure (Server-reported),Used (Server-reported),Limit (Server-reported),Share (Server-reported),Mostly by (Server-reported)',
    `'=cmd(),"12,345","20,000",61.7 %,Ben`,
    '"say ""a, b""",,,,',
    '',
  ])
  await button('Compliance PDF').click()
  await says('This report is too large for a PDF. Export it as CSV instead.')
  const [printed] = main.asked('teams.reports.exportPdf')
  expect(printed!.document.title).toBe('Büro Nord: Statement headroom')
  expect(printed!.document.rows[0]).toEqual({ cells: ['=cmd()', '12,345', '20,000', '61.7 %', 'Ben'], highlight: true })

  path = ''
  await button('Export CSV').click()
  await expect.element(button('Export CSV')).not.toHaveAttribute('aria-busy')
  expect(main.asked('teams.reports.exportCsv')).toHaveLength(1)
})

test('reports are loaded on opening and after the team has changed, not at every sync', async () => {
  const main = await openTeamPart((team) => <TeamReportsTab team={team} />, { 'teams.reports': () => [] })
  await says('No reports yet')
  const before = main.asked('teams.trust').length
  main.emit('sync.state', { status: 'idle', pending: 0, lastSyncAt: 1 })
  refreshTeams()
  await expect.poll(() => main.asked('teams.trust').length).toBeGreaterThan(before)
  expect(main.asked('teams.reports')).toHaveLength(1)
  main.trust.epoch! += 1
  refreshTeams()
  await expect.poll(() => main.asked('teams.reports')).toHaveLength(2)
})
