/*
 * Tests the import of known hosts on an open profile: storing entries without duplicates, asking
 * before a key applies to a host that the person has saved, and the milder treatment of the
 * person's own file. Where permission is needed, the first call only reports the entries, and a
 * second call with their ids saves them.
 */
import { expect, test } from 'vitest'
import { openProfile } from '../../../test/profile/profile.ts'
import { hostIn } from '../../../test/profile/records.ts'
import type { KnownHostDraft } from './known-host-drafts.ts'
import { commitKnownHosts } from './known-hosts.ts'

const publicKey = 'AAAAC3NzaC1lZDI1NTE5AAAAIGzVreon3wV3nZfmqP1qBIFeZbV03tc3gWbHerOqqMFK'
const draft: KnownHostDraft = { hostPattern: 'web', port: 22, keyType: 'ssh-ed25519', publicKey, marker: 'none' }

test('entries are stored once, with the fingerprint that ssh-keygen prints', async () => {
  const { app, entities, personal } = await openProfile()
  // The second differs from the first only in spaces and comment, so it is a duplicate. The third
  // has another marker, so it is an entry of its own. The key of the last is invalid.
  const drafts: KnownHostDraft[] = [
    { ...draft, publicKey: ` ${publicKey} `, comment: 'Rack 4' },
    { ...draft, comment: 'again' },
    { ...draft, marker: 'revoked' },
    { ...draft, hostPattern: 'db', publicKey: 'AAA' },
  ]
  const warnings = [expect.objectContaining({ message: 'Invalid public key for db' })]
  expect(await commitKnownHosts(entities, drafts, personal.id)).toEqual({ created: 2, skipped: 2, warnings })
  // Nothing is new the second time, so all four are skipped, and the invalid key is reported
  // again.
  expect(await commitKnownHosts(entities, drafts, personal.id)).toEqual({ created: 0, skipped: 4, warnings })
  // Just one result, with the comment 'Rack 4': the comment 'again' of the duplicate did not
  // replace it. The key has lost its outer spaces.
  expect(await app.knownHosts.search(' rACK ')).toMatchObject([
    { publicKey, fingerprintSha256: 'SHA256:RRxf2BHKYlJsewInii+BEtZyVdAyQG8jVSKiLgFTZ6w' },
  ])
  expect(await app.knownHosts.search(' ')).toHaveLength(2)
})

test('a file makes no key trusted for a host that the person has, unless that is allowed', async () => {
  const { app, entities, personal, save } = await openProfile()
  const importFile = (name: string, allowed?: string[]) =>
    app.knownHosts.importFile(`${name} ssh-ed25519 ${publicKey}\n`, personal.id, { allowed })
  // No host is saved yet, so this needs no permission.
  expect(await importFile('web')).toMatchObject({ created: { known_host: 1 } })
  await save(hostIn(personal, { address: 'Bank', config: { sshPort: 2222 } }))
  // Three ways in which an entry can concern the saved host: in a list and in other case, behind a
  // 'gate>' prefix, and hashed, where the name cannot be read from the entry.
  for (const name of ['other,[bank]:2222', 'gate>[bank]:2222', '|1|AAAA|AAAA']) {
    const { extras = [] } = await importFile(name)
    expect(extras).toMatchObject([{ kind: 'newHostKey', host: name }])
    expect(await importFile(name)).toMatchObject({ others: 0 })
    // An empty list is an answer, namely no to all, so the import runs but creates nothing.
    expect(await importFile(name, [])).toMatchObject({ created: {} })
    expect(await importFile(name, [extras[0]!.id])).toMatchObject({ created: { known_host: 1 } })
  }
  // One for 'web' and one for each of the three names that were allowed.
  expect(await entities.listAll('known_host')).toHaveLength(4)
})

test("the person's own file is imported at once, but for what contradicts a saved key", async () => {
  const { app, personal, save } = await openProfile()
  await save(hostIn(personal, { address: 'bank' }), hostIn(personal, { address: 'shop' }))
  const importOwn = (file: string) => app.knownHosts.importFile(file, personal.id, { isOwn: true })
  const [bank, shop] = ['bank', 'shop'].map((name) => `${name} ssh-ed25519 ${publicKey}\n`) as [string, string]
  expect(await importOwn(bank)).toMatchObject({ created: { known_host: 1 } })
  // Changes the end of the key, so that the same host now has a different one.
  const other = bank.replace('MFK', 'MFA')
  // The contradicting entry holds back the whole file: 'shop' is not saved either, but counted as
  // the one other.
  expect(await importOwn(other + shop)).toMatchObject({ created: {}, extras: [{ kind: 'hostKey' }], others: 1 })
})
