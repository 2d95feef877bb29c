/*
 * Checks when a private key may leave the app as text. The table goes through permission, team
 * policy, kind of key and passphrase, and expects either the exported text or the message of the
 * refusal. The last test covers a team whose policy could not be fetched.
 */
import { expect, onTestFinished, test } from 'vitest'
import { openProfile } from '../../test/profile/profile.ts'
import { keyIn } from '../../test/profile/records.ts'

const BLOCKED = { 'export.plaintext': 'blocked' }
const KEPT = { 'items.copyOut': 'sameTeamOnly' }

// A key that is encrypted already passes the ban on plaintext without a passphrase, but a
// passphrase given for it is refused. The empty passphrase is an error too, and does not count as
// leaving it out.
test.each([
  ['owner', KEPT, {}, undefined, 'private half\n'],
  ['edit', {}, { privateKey: 'ends\n' }, undefined, 'ends\n'],
  ['edit', BLOCKED, { encrypted: true }, undefined, 'private half\n'],
  ['edit', BLOCKED, {}, 'word', 'private half under word\n'],
  ['edit', BLOCKED, {}, undefined, 'Team blocks exports without encryption'],
  ['edit', KEPT, {}, 'word', 'Team keeps its private keys in the team'],
  ['view', {}, {}, 'word', 'You have view access to this vault, so its private keys cannot be exported'],
  ['owner', {}, { keyType: 'hardware' }, undefined, 'A hardware-bound key never leaves the device'],
  ['owner', {}, {}, '', 'An empty passphrase is not a passphrase'],
  ['owner', {}, { encrypted: true }, 'word', 'This key already has a passphrase; the file stays encrypted with it'],
] as const)('%s under %j, a key with %j, passphrase %j', async (permission, policy, fields, passphrase, outcome) => {
  // The key is saved first, and only then does the vault get the permission and policy of the row,
  // so these apply to the export alone.
  const { app, team, save, addVault, setPolicy } = await openProfile()
  onTestFinished(() => app.close())
  const [key] = await save(keyIn(team, fields))
  await addVault({ ...team, permission })
  await setPolicy(team, policy)

  // Makes the passphrase visible in the result. The expected 'private half under word\n' shows
  // that the text arrives here without a line break at its end, and that the export adds one
  // afterwards.
  const reencrypt = async (text: string, word: string) => `${text} under ${word}`
  // A refusal becomes its message, so that one column can hold both kinds of outcome.
  const answer = await app.keys.exportPrivate(key!.id, { passphrase, reencrypt }).catch((error: Error) => error.message)
  expect(answer).toBe(outcome)
})

test('a key whose team policy is unknown stays', async () => {
  const { app, team, save, addVault, state } = await openProfile()
  onTestFinished(() => app.close())
  const [key] = await save(keyIn(team))
  await addVault({ ...team, permission: 'edit' })
  // The team is listed as unavailable, which differs from having no policy: the export must fail,
  // though the person may edit the vault.
  state.policies = { teams: [], personalOptIn: [], unavailable: [team.teamId!] }
  await app.policy.refresh()

  const leaving = app.keys.exportPrivate(key!.id, { reencrypt: async (text) => text })
  await expect(leaving).rejects.toMatchObject({ code: 'POLICY_UNAVAILABLE' })
})
