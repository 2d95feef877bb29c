/*
 * Runs two stories against a real account server: an address that becomes usable again after its
 * owner was removed from a team, and an operator who helps people back in by command. The first
 * story depends on its order, since each step changes who holds ben's address and how many mails
 * have arrived. It compares tokens taken from the API's answer with tokens taken from the mail,
 * which prove more.
 */
import { expect, test } from 'vitest'
import { type Person, signInAgain, signUp, startAccountServer } from '../../test/servers/account-server.ts'
import { startMailServer } from '../../test/servers/mail-server.ts'
import { codeOf, createSignedTeam, stepUp } from '../../test/servers/signed-team.ts'
import { turnOnTwoFactor } from '../../test/servers/two-factor.ts'
import { carryOut } from '../commands.ts'

/**
 * Used inside objectContaining, which compares details exactly, so a refusal that also carried
 * isReplaceable would fail the test.
 */
const TAKEN = { code: 'CONFLICT', details: { status: 409, variant: 'address', details: { variant: 'address' } } }
const REPLACEABLE = { code: 'CONFLICT', details: { status: 409, details: { isReplaceable: true } } }

test('whoever was removed can start anew with the same address, which nobody else can take', async () => {
  const { mails, smtp } = await startMailServer()
  const server = await startAccountServer({ mail: { smtp, from: 'velmarch@example.com' } })
  const [ada, mallory] = [await signUp(server, 'ada'), await signUp(server, 'mallory')]
  const [{ teamId }, { teamId: other }] = [await createSignedTeam(ada), await createSignedTeam(mallory)]
  // Each call also sends one mail, which is what the counts given to mailedToken rely on.
  const invite = async ({ api }: Person, id = teamId) =>
    (await api['teams.invites.create']({ params: { id }, body: { email: 'ben@example.com' } })).token
  const mailedToken = async (count: number) => {
    // Polls because the mail may arrive after the API has answered. The count is the total so far:
    // the fourth invitation gives 4, the next two give 6, the last gives 7.
    await expect.poll(() => mails.length).toBe(count)
    // A long line is folded in the mail with "=" and a line break, which could cut the token in
    // two, so the folds are removed first.
    return /\/invite\/([\w-]+)/.exec(mails.at(-1)!.replaceAll('=\r\n', ''))![1]!
  }

  const leave = ({ api, userId }: Person) =>
    api['teams.members.remove']({ params: { id: teamId, userId }, body: { mode: 'convert' } })

  const ben = await signUp(server, 'ben', await invite(ada))
  await stepUp(ada)
  await ada.api['teams.members.remove']({ params: { id: teamId, userId: ben.userId }, body: { mode: 'delete' } })
  // An invitation to a team that did not remove ben gives no right to his address, even with the
  // last argument set.
  await expect(signUp(server, 'ben', await invite(mallory, other), true)).rejects.toEqual(
    expect.objectContaining(TAKEN),
  )
  const again = await invite(ada)
  await expect(signUp(server, 'ben', again)).rejects.toMatchObject(REPLACEABLE)
  const second = await signUp(server, 'ben', again, true)
  // The token came from the API's answer, so nobody has shown yet that they read this mailbox.
  expect(await second.api['account.get']()).toMatchObject({ emailVerified: false })
  await leave(second)
  expect(await codeOf(ben.api['account.get']())).toBe('ACCOUNT_DELETED')

  // This account is in use, so only the mailed link is enough.
  await expect(signUp(server, 'ben', await invite(ada), true)).rejects.toEqual(expect.objectContaining(TAKEN))
  const mailed = await mailedToken(4)
  await expect(signUp(server, 'ben', mailed)).rejects.toMatchObject(REPLACEABLE)
  await second.api['invites.accept']({ params: { token: await invite(ada) } })
  await invite(mallory, other)
  // While the second account is a member of ada's team, even the mailed link of another team does
  // not free the address.
  await expect(signUp(server, 'ben', await mailedToken(6), true)).rejects.toEqual(expect.objectContaining(TAKEN))
  await leave(second)
  await invite(ada)
  const third = await signUp(server, 'ben', await mailedToken(7), true)
  expect(await third.api['account.get']()).toMatchObject({ emailVerified: true })
  // Its device must not delete what it has.
  expect(await codeOf(second.api['account.get']())).toBe('UNAUTHORIZED')
})

test('whoever runs the server lets people in again who have lost their authenticator or their password', async () => {
  const server = await startAccountServer()
  const [ada, ben] = [await signUp(server, 'ada'), await signUp(server, 'ben')]
  await createSignedTeam(ada)
  await turnOnTwoFactor(server, ada)
  await expect(signInAgain(server, ada)).rejects.toMatchObject({ code: 'TOTP_REQUIRED' })
  // The capital letter shows that the command finds the account whatever the case of the address.
  carryOut(server.config, ['two-factor-off', 'Ada@example.com'])
  await signInAgain(server, ada)

  // Ada still belongs to the team she created, so her account stays. Ben is in no team, and his
  // address is free again afterwards.
  expect(() => carryOut(server.config, ['delete-account', ada.email])).toThrow('Ops')
  carryOut(server.config, ['delete-account', ben.email])
  await signUp(server, 'ben')
  expect(() => carryOut(server.config, ['delete-account', 'eve@example.com'])).toThrow('no account')
  expect(() => carryOut(server.config, ['delete-account'])).toThrow('Usage')
})
