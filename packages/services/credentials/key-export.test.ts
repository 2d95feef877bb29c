/*
 * Tests who may export a private key, in which form, and whether OpenSSH can read the result. The
 * first two tests work with placeholder key text and look only at permissions, policies and
 * passphrases. The last one creates real keys, so it needs `ssh-keygen` on the machine.
 */
import { execFileSync } from 'node:child_process'
import { readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, onTestFinished, test } from 'vitest'
import { openProfile } from '../../../test/profile/profile.ts'
import { keyIn } from '../../../test/profile/records.ts'
import { temporaryFolder } from '../../../test/system/folder.ts'

const BLOCKED = { 'export.plaintext': 'blocked' }
const KEPT = { 'items.copyOut': 'sameTeamOnly' }

// Each row gives the permission, the team's policy, the key's fields, the passphrase and the
// outcome, which is either the exported text or the message of the error.
test.each([
  ['owner', KEPT, {}, undefined, 'private half\n'],
  ['edit', {}, { privateKey: 'ends\n' }, undefined, 'ends\n'],
  ['edit', BLOCKED, { encrypted: true }, undefined, 'private half\n'],
  ['edit', BLOCKED, {}, 'word', 'private half under word\n'],
  ['edit', BLOCKED, {}, undefined, 'Team blocks exports without encryption'],
  ['edit', KEPT, {}, 'word', 'Team keeps its private keys in the team'],
  ['view', {}, {}, 'word', 'You have view access to this vault, so its private keys cannot be exported'],
  ['owner', {}, { keyType: 'hardware' }, undefined, 'Hardware keys stay on this device and cannot be shared'],
  ['owner', {}, {}, '', 'An empty passphrase is not a passphrase'],
  ['owner', {}, { encrypted: true }, 'word', 'This key already has a passphrase; the file stays encrypted with it'],
] as const)('%s under %j, a key with %j, passphrase %j', async (permission, policy, fields, passphrase, outcome) => {
  const { app, team, save, addVault, setPolicy } = await openProfile()
  onTestFinished(() => app.close())
  // Saved before the row's permission and policy are set, so that these affect the export alone.
  const [key] = await save(keyIn(team, fields))
  await addVault({ ...team, permission })
  await setPolicy(team, policy)

  // Adds the passphrase to the text, so the outcome shows whether encryption was asked for and
  // with which word.
  const reencrypt = async (text: string, word: string) => `${text} under ${word}`
  const answer = await app.keys.exportPrivate(key!.id, { passphrase, reencrypt }).catch((error: Error) => error.message)
  expect(answer).toBe(outcome)
})

test('a key whose team policy is unknown is not exported', async () => {
  const { app, team, save, addVault, state } = await openProfile()
  onTestFinished(() => app.close())
  const [key] = await save(keyIn(team))
  await addVault({ ...team, permission: 'edit' })
  // The team is listed as unavailable, which must not be taken for a team without rules.
  state.policies = { teams: [], personalOptIn: [], unavailable: [team.teamId!] }
  await app.policy.refresh()

  const leaving = app.keys.exportPrivate(key!.id, { reencrypt: async (text) => text })
  await expect(leaving).rejects.toMatchObject({ code: 'POLICY_UNAVAILABLE' })
})

test.each([
  ['ed25519', '', 'RFC4716'],
  ['rsa', 'long enough', 'PEM'],
])('ssh reads an exported %s key, however its text was imported', async (type, passphrase, format) => {
  const { app, personal, save } = await openProfile()
  onTestFinished(() => app.close())
  const file = join(temporaryFolder(), 'key')
  // The empty comment lets the `.pub` file be compared with the output of `ssh-keygen -y`.
  execFileSync('ssh-keygen', ['-q', '-t', type, '-N', passphrase, '-m', format, '-C', '', '-f', file])
  const text = readFileSync(file, 'utf8')
  const publicKey = readFileSync(`${file}.pub`, 'utf8').trim()
  // The same key unchanged, without its last line break, with Windows line ends, indented after a
  // byte order mark and a heading, and behind a block of EC parameters. Each must be exported as
  // exactly the original text.
  for (const came of [
    text,
    text.trimEnd(),
    text.replaceAll('\n', '\r\n'),
    `\ufeffkey:\n${text.replace(/^/gm, '  ')}`,
    `-----BEGIN EC PARAMETERS-----\nBggqhkjOPQMBBw==\n-----END EC PARAMETERS-----\n${text}`,
  ]) {
    const [key] = await save(keyIn(personal, { privateKey: came }))
    const exported = await app.keys.exportPrivate(key!.id, { reencrypt: async (other) => other })
    expect(exported).toBe(text)
    writeFileSync(file, exported)
    // Deriving the public key proves that the file can be read and, for the RSA key, that its
    // passphrase still opens it.
    expect(String(execFileSync('ssh-keygen', ['-y', '-P', passphrase, '-f', file])).trim()).toBe(publicKey)
  }
})
