import { expect, test } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import { internalError } from '#core-model/errors'
import { seriousFindings } from '../../../../../../test/window/axe.ts'
import { dialogButton, field } from '../../../../../../test/window/records.ts'
import { BEN, CLEO, TEAM_ID, TRUST, openTeamPart } from '../../../../../../test/window/team.tsx'
import { refreshTeams } from '../team-queries.ts'
import { MemberRole } from '../TeamMembers.tsx'
import { TeamRolesTab } from './TeamRolesTab.tsx'

const button = (name: string) => page.getByRole('button', { name, exact: true })
const says = (text: string | RegExp) => expect.element(page.getByText(text).first()).toBeVisible()
const checkbox = (name: string) => page.getByRole('checkbox', { name, exact: true })
const isClosed = () => expect.element(page.getByRole('dialog')).not.toBeInTheDocument()

const AUDITOR = { roleId: '1', name: 'Auditor', perms: ['reports.view'] }
const SUPPORT = { roleId: '2', name: 'Support', perms: ['members.invite'] }
const GOVERNANCE = { adminsMayDeleteVaults: false, deleteApproval: false, relaxApproval: false, relaxDelayMinutes: 90 }
const held = TRUST.members.map((member) => (member.userId === CLEO ? { ...member, roleId: AUDITOR.roleId } : member))

test('a new role is added to the current roles of the team, not to those that the window had loaded', async () => {
  const main = await openTeamPart(
    (team, view) => <TeamRolesTab team={team} view={view} />,
    { 'teams.roles.set': ({ roles }) => void (main.trust.roles = roles) },
    { roles: [AUDITOR], members: held },
  )
  await says('View reports')
  main.trust.roles = [AUDITOR, SUPPORT]
  await button('New role').click()
  await field('Role name').fill(`a${'\u202e'}b`)
  await userEvent.keyboard('{Enter}')
  await says(/^Enter a name of up to 280 characters/)
  await field('Role name').fill(` ${'😀'.repeat(280)} `)
  await checkbox('Share vaults').click()
  expect(await seriousFindings()).toEqual([])
  await dialogButton('Create role').click()
  await isClosed()
  expect(main.asked('teams.roles.set')[0]!.roles).toEqual([
    AUDITOR,
    SUPPORT,
    { roleId: expect.any(String), name: '😀'.repeat(280), perms: ['vaults.share'] },
  ])

  await button('Delete').first().click()
  await says('1 person holds this role and becomes a member again.')
  await dialogButton('Delete').click()
  await expect.element(page.getByText('Auditor')).not.toBeInTheDocument()
  expect(main.trust.roles).toHaveLength(2)
})

test('a member can sign changes only after this device has verified them', async () => {
  const main = await openTeamPart(
    (team, view) => (
      <>
        <TeamRolesTab team={team} view={view} />
        {team.members.map(({ userId }) => (
          <MemberRole key={userId} team={team} view={view} userId={userId} />
        ))}
      </>
    ),
    {
      'teams.setRole': () => {
        throw internalError('TEAM_CHANGE_NOT_ALLOWED', 'refused')
      },
    },
    { roles: [AUDITOR, SUPPORT], members: held },
  )
  await button('Edit').first().click()
  await checkbox('Export the audit log').click()
  await expect.element(dialogButton('Save role')).toBeEnabled()
  await checkbox('Manage policies').click()
  await says(/^Verify the safety numbers of cleo@example.com first/)
  await expect.element(dialogButton('Save role')).toBeDisabled()
  await userEvent.keyboard('{Escape}')
  await button('Discard').click()

  const pickers = page.getByRole('combobox')
  expect(pickers.length).toBe(2)
  await page.getByRole('combobox', { name: 'Role of cleo@example.com' }).click()
  const options = page.getByRole('option').elements()
  expect(options.map((option) => [option.textContent, option.ariaDisabled])).toEqual([
    ['Member', null],
    ['Admin (verify first)', 'true'],
    ['Auditor', null],
    ['Support (verify first)', 'true'],
  ])
  await userEvent.keyboard('{Escape}')
  await page.getByRole('combobox', { name: 'Role of Ben' }).click()
  await page.getByRole('option', { name: 'Support' }).click()
  await says("The team's rules don't let you make this change.")
  await expect.element(page.getByRole('combobox', { name: 'Role of Ben' })).toHaveTextContent('Admin')
  expect(main.asked('teams.setRole')).toEqual([{ teamId: TEAM_ID, userId: BEN, role: 'member', roleId: '2' }])
})

test('saving governance keeps what another device has signed meanwhile, and an edit survives that', async () => {
  const main = await openTeamPart(
    (team, view) => <TeamRolesTab team={team} view={view} />,
    {
      'teams.governance.set': ({ governance }) => {
        main.trust.governance = governance
        main.trust.epoch! += 1
      },
    },
    { governance: GOVERNANCE },
  )
  await expect.element(page.getByRole('combobox')).toHaveTextContent('1.5 hours')
  await page.getByRole('switch', { name: "Relaxing a policy needs the owner's approval" }).click()
  await says("There is no delay while relaxations need the owner's approval.")
  main.trust.governance = { ...GOVERNANCE, deleteApproval: true }
  main.trust.epoch! += 1
  refreshTeams()
  await expect.element(page.getByRole('switch', { name: "Deleting a vault needs the owner's approval" })).toBeChecked()
  main.trust.governance = { ...GOVERNANCE, deleteApproval: true, relaxDelayMinutes: 15 }
  await button('Save').click()
  await expect.element(button('Save')).toBeDisabled()
  expect(main.asked('teams.governance.set').map(({ governance }) => governance)).toEqual([
    { adminsMayDeleteVaults: false, deleteApproval: true, relaxApproval: true, relaxDelayMinutes: 15 },
  ])
})
