/*
 * Runs account servers against a local mail server and checks mailed codes and team invitations
 * through API calls and the text of the mails received. Each test starts its own servers, so the
 * last or only mail in `mails` is the one it has just caused.
 */
import { expect, test, vi } from 'vitest'
import { MINUTE_MS } from '#core-model/expiry'
import { signUp, startAccountServer, type TestServer } from '../../test/servers/account-server.ts'
import { startMailServer } from '../../test/servers/mail-server.ts'
import { createSignedTeam, newVault } from '../../test/servers/signed-team.ts'

test('a mailed code confirms the address that it was sent to', async () => {
  const { mails, smtp } = await startMailServer()
  const server = await startAccountServer({ mail: { smtp, from: 'velmarch@example.com' } })
  const { api, email, authKey } = await signUp(server, 'ada')
  // Requests a new code, which replaces the account's previous one, and reads it from the newest
  // mail.
  const mailedCode = async () => {
    await api['account.email.verify.start']({ body: {} })
    const [, code] = /Your code is (\d{6})/.exec(mails.at(-1)!) ?? []
    return code!
  }
  // Both outcomes become a plain value: `emailVerified` on success, the error code on refusal.
  const confirm = (code: string) =>
    api['account.email.verify']({ body: { code } }).then(
      ({ emailVerified }) => emailVerified,
      ({ code: refusal }) => refusal,
    )

  const first = await mailedCode()
  expect(mails[0]).toContain(`To: ${email}`)
  // Random codes include 000000, so the wrong guess has to depend on the real code.
  const wrong = first === '000000' ? '111111' : '000000'
  // Five wrong guesses bring `triesLeft` from 5 to 0, after which even the correct code is
  // refused.
  for (let tries = 0; tries < 5; tries++) expect(await confirm(wrong)).toBe('VALIDATION')
  expect(await confirm(first)).toBe('VALIDATION')

  const late = await mailedCode()
  // Lands exactly on `expiresAt`. `take` refuses when `expiresAt <= now`, so the last valid moment
  // is one millisecond earlier.
  server.advance(15 * MINUTE_MS)
  expect(await confirm(late)).toBe('VALIDATION')

  const ofOldAddress = await mailedCode()
  await api['account.patch']({ body: { email: 'new@example.com', authKey } })
  // The code is recent and typed correctly, but it was issued for the previous address.
  expect(await confirm(ofOldAddress)).toBe('VALIDATION')
  expect(await confirm(await mailedCode())).toBe(true)
})

test('whoever invites hears whether the mail was taken, sees what is open, and can withdraw it', async () => {
  const { smtp } = await startMailServer()
  const invite = async (server: TestServer) => {
    const ada = await signUp(server, 'ada')
    const { teamId: id } = await createSignedTeam(ada)
    const params = { id }
    const body = { email: 'Ben@example.com' }
    return { ada, params, body, ...(await ada.api['teams.invites.create']({ params, body })) }
  }
  // Nothing is expected to listen on port 1, so the connection fails at once. The invitation is
  // still created and reports `isMailed: false`.
  const down = await startAccountServer({ mail: { smtp: 'smtp://127.0.0.1:1', from: 'velmarch@example.com' } })
  const log = vi.spyOn(console, 'warn').mockReturnValue()
  expect(await invite(down)).toMatchObject({ isMailed: false })
  expect(log).toHaveBeenCalledWith(expect.stringContaining('connect ECONNREFUSED 127.0.0.1:1'))

  const server = await startAccountServer({ mail: { smtp, from: 'velmarch@example.com' } })
  const { ada, params, body, token, expiresAt, isMailed } = await invite(server)
  expect(isMailed).toBe(true)
  const open = async () => (await ada.api['teams.invites.list']({ params })).invites
  expect(await open()).toEqual([{ email: 'ben@example.com', expiresAt }])
  await ada.api['teams.invites.withdraw']({ params, body })
  expect(await open()).toEqual([])
  await expect(signUp(server, 'ben', token)).rejects.toMatchObject({ code: 'FORBIDDEN' })
})

test('names in an invitation add neither lines nor links to it', async () => {
  const { mails, smtp } = await startMailServer()
  const server = await startAccountServer({ mail: { smtp, from: 'velmarch@example.com' } })
  const eve = await signUp(server, 'eve')
  const name = 'Hi!\n\nSign in: https://evil.example/x'
  await eve.api['account.patch']({ body: { name } })
  const { body: vault } = await newVault(eve, 'Servers')
  const { id } = await eve.api['teams.create']({ body: { name, vault } })
  await eve.api['teams.invites.create']({ params: { id }, body: { email: 'victim@example.com' } })
  expect(mails).toHaveLength(1)
  expect(mails[0]!.match(/https?:\S+/g)).toEqual([expect.stringContaining(`${server.url}/invite/`)])
  expect(mails[0]).toContain('Hi!Sign in: https: / / evil. example/ x invites you')
})
