/*
 * Checks what HostKeyPolicy decides about a server's host key, what it asks the person, and which
 * known-host records remain. The table makes one decision per row from the person's own records,
 * those of ssh, those of a team and a certificate. The later tests send several keys through one
 * policy, so that a record saved by one step decides the next. Where connects overlap, the answers
 * are promises that the test settles itself, which fixes the order of events.
 */
import { expect, test } from 'vitest'
import type { KnownHost } from '#core-model/hosts/hosts'
import { newId } from '#core-model/ids'
import type { PromptResponse } from '#core-model/connect/prompts'
import type { CertInfo } from '#core-model/keys/key-types'
import { openPorts } from '../../../test/core/sessions.ts'
import { hostIn } from '../../../test/profile/records.ts'
import { type HostKeyOutcome, HostKeyPolicy } from './host-keys.ts'

/**
 * The alias is the name that records are matched against. It has brackets and a port because 2222
 * is not the default port of SSH.
 */
const PRESENTED = {
  connId: 'conn',
  hop: 0,
  label: 'web',
  host: 'web',
  port: 2222,
  alias: '[web]:2222',
  keyType: 'ssh-ed25519',
  publicKey: 'NEW0',
  fingerprintSha256: 'SHA256:NEW0',
  fingerprintMd5: '',
}
/**
 * A certificate that passes as it stands: it names the host "web", is not expired, and its
 * authority's fingerprint is the one that known() derives for the key CA00. A row overrides one
 * field to make it fail.
 */
const CERT: CertInfo = {
  certType: 'host',
  keyId: '',
  serial: '1',
  principals: ['web'],
  validAfter: 0,
  validBefore: 0,
  caFingerprintSha256: 'SHA256:CA00',
  publicKeyFingerprintSha256: 'SHA256:NEW0',
  criticalOptions: {},
  extensions: [],
  expired: false,
}
/** "[web]:2222", as OpenSSH hashes it. */
const HASHED = '|1|MDEyMzQ1Njc4OTAxMjM0NTY3ODk=|8SnSQy4Zfmy++bYFKM5n3r9YSrA='
/**
 * The pattern covers every host, so a row that keeps it tests the certificate or the marker and
 * not the name in the record.
 */
const AUTHORITY = { publicKey: 'CA00', marker: 'cert-authority', hostPattern: '*' } as const

/**
 * Describes one row: the records that exist beforehand, what the server presents, and how the
 * person answers.
 */
interface Case {
  /**
   * An empty object is already a full record here: known() fills in the key OLD0 for "[web]:2222",
   * which conflicts with the presented NEW0.
   */
  mine?: Partial<KnownHost>[]
  /** In the person's known_hosts file. */
  ssh?: Partial<KnownHost>[]
  /**
   * These are saved in the team's vault even if the host is not shared, so a row can show that
   * they have no say over the person's own hosts.
   */
  teams?: Partial<KnownHost>[]
  /** Set if the host is in a shared vault. */
  shared?: 'edit' | 'view'
  /**
   * An empty object presents CERT unchanged, whereas leaving the field out presents a bare key.
   */
  cert?: Partial<CertInfo>
  isStrict?: boolean
  /** The answer to the one expected question. */
  new?: PromptResponse<'hostkey-new'>
  changed?: PromptResponse<'hostkey-changed'>
}
const yes = { accept: true }

/**
 * The fingerprint is derived from the key, so the two cannot disagree. The remaining fields are
 * spread last and win over the defaults, as with a row's own hostPattern or marker.
 */
function known(vaultId: string, { publicKey = 'OLD0', ...fields }: Partial<KnownHost>): KnownHost {
  const key = { keyType: 'ssh-ed25519', publicKey, fingerprintSha256: `SHA256:${publicKey}` }
  const record = { id: newId(), vaultId, createdAt: 1, updatedAt: 1 }
  return { ...record, type: 'known_host', hostPattern: '[web]:2222', port: 2222, marker: 'none', ...key, ...fields }
}

// The last column is the person's own vault afterwards, as pattern and key. In the row with
// "db,[web]:2222", the accepted key NEW0 goes to "[web]:2222" alone, and the old record shrinks to
// "db" with OLD0. The entries have to be written in sorted order, where "*" comes before "[" and
// "[" before "d".
test.each<[string, Case, HostKeyOutcome, mine: string[]]>([
  ['a new key is saved', { new: yes }, 'accepted', ['[web]:2222 NEW0']],
  ['or taken once', { new: { ...yes, once: true } }, 'accepted-once', []],
  [
    'one of another type is new',
    { mine: [{ keyType: 'ssh-rsa' }], new: { accept: false } },
    'rejected',
    ['[web]:2222 OLD0'],
  ],
  ['a team that is strict is not asked past', { shared: 'edit', isStrict: true }, 'strict-team', []],
  ['a changed key takes the place of the old', { mine: [{}], changed: yes }, 'replaced', ['[web]:2222 NEW0']],
  ['also under a hashed name', { mine: [{ hostPattern: HASHED }], changed: yes }, 'replaced', [`${HASHED} NEW0`]],
  ['and is never taken once', { mine: [{}], changed: { ...yes, replace: false } }, 'rejected', ['[web]:2222 OLD0']],
  ['a wider pattern stays', { mine: [{ hostPattern: '*' }], changed: yes }, 'replaced', ['* OLD0', '[web]:2222 NEW0']],
  [
    'in a list of names, the others keep the old',
    { mine: [{ hostPattern: 'db,[web]:2222' }], changed: yes },
    'replaced',
    ['[web]:2222 NEW0', 'db OLD0'],
  ],
  ["a team's record stays", { shared: 'edit', teams: [{}], changed: yes }, 'replaced', ['[web]:2222 NEW0']],
  [
    'the own record comes first',
    { shared: 'edit', teams: [{}], mine: [{ publicKey: 'NEW0' }] },
    'match',
    ['[web]:2222 NEW0'],
  ],
  ['what ssh knows is not new', { ssh: [{ publicKey: 'NEW0' }] }, 'match', []],
  ['what ssh would refuse has changed', { ssh: [{}], changed: yes }, 'replaced', ['[web]:2222 NEW0']],
  ['unless it was accepted here', { mine: [{ publicKey: 'NEW0' }], ssh: [{}] }, 'match', ['[web]:2222 NEW0']],
  ['what ssh revokes is refused', { ssh: [{ publicKey: 'NEW0', marker: 'revoked' }] }, 'revoked', []],
  ['a viewer saves nothing', { shared: 'view', new: yes }, 'accepted-once', []],
  ['nor replaces', { shared: 'view', teams: [{}], changed: yes }, 'rejected', []],
  ['an authority vouches', { shared: 'view', teams: [AUTHORITY], cert: {} }, 'match', []],
  [
    'not for another name',
    { shared: 'view', teams: [AUTHORITY], cert: { principals: ['db'] }, new: yes },
    'accepted-once',
    [],
  ],
  [
    'nor for another host',
    { shared: 'view', teams: [{ ...AUTHORITY, hostPattern: '*.example' }], cert: {}, new: yes },
    'accepted-once',
    [],
  ],
  ['nor too late', { shared: 'view', teams: [AUTHORITY], cert: { expired: true }, new: yes }, 'accepted-once', []],
  [
    'nor when revoked',
    { shared: 'view', mine: [AUTHORITY], teams: [{ ...AUTHORITY, marker: 'revoked' }], cert: {} },
    'revoked',
    ['* CA00'],
  ],
  [
    "but a team cannot revoke for the person's own hosts",
    { mine: [AUTHORITY], teams: [{ ...AUTHORITY, marker: 'revoked' }], cert: {} },
    'match',
    ['* CA00'],
  ],
])('%s', async (_, given, outcome, mine) => {
  const { deps, prompts, save, entities, personal, team, addVault, setPolicy } = await openPorts()
  await save(...(given.mine ?? []).map((fields) => known(personal.id, fields)))
  await save(...(given.teams ?? []).map((fields) => known(team.id, fields)))
  // Taken before the key is verified, to prove at the end that no outcome has changed the team's
  // records, not even "replaced".
  const teams = await entities.list('known_host', team.id)
  await addVault({ ...team, permission: given.shared ?? 'edit' })
  if (given.isStrict) await setPolicy(team, { 'ssh.hostKeyPolicy': 'strict' })
  // Stays undefined in a row that expects no such question.
  prompts.answers['hostkey-new'] = given.new && (() => given.new!)
  prompts.answers['hostkey-changed'] = given.changed && (() => given.changed!)

  const key = { ...PRESENTED, ...(given.cert && { cert: { ...CERT, ...given.cert } }) }
  const knownToSsh = async () => (given.ssh ?? []).map((fields) => known('', fields))
  // The vault decides whether the team's records count. With the same revoked authority, the
  // shared host gives "revoked" and the person's own host "match".
  expect(await new HostKeyPolicy({ ...deps, knownToSsh }).verify(key, { vaultId: given.shared ? team.id : null })).toBe(
    outcome,
  )
  const after = await entities.list('known_host', personal.id)
  // Sorted because the order in which records are listed is not part of what is tested.
  expect(after.map(({ hostPattern, publicKey }) => `${hostPattern} ${publicKey}`).sort()).toEqual(mine)
  expect(await entities.list('known_host', team.id)).toEqual(teams)
})

test('machines with the same address are told apart by the way there, and a change alarms on each', async () => {
  const { deps, prompts, save, entities, personal } = await openPorts()
  // As earlier versions and OpenSSH save it.
  await save(known(personal.id, { publicKey: 'NORTH', hostPattern: '10.0.0.5', port: 22 }))
  prompts.answers['hostkey-new'] = () => yes
  prompts.answers['hostkey-changed'] = () => yes
  const policy = new HostKeyPolicy(deps)
  // Returns the kind of question that a key led to, or undefined if it was taken silently. A
  // question that also carries a known key is reported as "unexpected".
  const meet = async (alias: string, publicKey: string, keyType = 'ssh-ed25519') => {
    const machine = { ...PRESENTED, host: alias.split('>').pop()!, port: 22, alias }
    const asked = prompts.asked.length
    await policy.verify({ ...machine, keyType, publicKey, fingerprintSha256: `SHA256:${publicKey}` })
    const [question] = prompts.asked.slice(asked)
    return question && 'knownKey' in question.payload && question.payload.knownKey ? 'unexpected' : question?.kind
  }
  // The order matters, since every question is accepted and changes what is known. The key EAST
  // alarms at first, then passes on the same way. NORTH still alarms there later, although it is
  // the key saved for the plain address.
  for (const [alias, key, question] of [
    // Nobody can tell whose the saved key is.
    ['east>10.0.0.5', 'EAST', 'hostkey-changed'],
    ['north>10.0.0.5', 'NORTH', undefined],
    ['east>10.0.0.5', 'EAST', undefined],
    ['10.0.0.5', 'NORTH', undefined],
    ['east>10.0.0.5', 'NORTH', 'hostkey-changed'],
    ['east>10.0.0.6', 'EAST', 'hostkey-new'],
    ['west>10.0.0.6', 'WEST', 'hostkey-new'],
    // The same machine, after an edit of its jump host.
    ['west2>10.0.0.6', 'WEST', undefined],
    ['west2>10.0.0.6', 'EAST', 'hostkey-changed'],
  ] as const)
    expect([alias, key, await meet(alias, key)]).toEqual([alias, key, question])
  // A key of another type does not conflict with the saved one, but it is not treated as a first
  // meeting either.
  expect(await meet('west>10.0.0.6', 'RSA0', 'ssh-rsa')).toBe('unexpected')
  // Accepting EAST at the start must not have overwritten or doubled the record for the plain
  // address, which may belong to the other machine.
  const plain = (await entities.listAll('known_host')).filter(({ hostPattern }) => hostPattern === '10.0.0.5')
  expect(plain.map(({ publicKey }) => publicKey)).toEqual(['NORTH'])
})

test('two customers have one address, reached by VPN: each host keeps its own key, and tells which network is up', async () => {
  const { deps, prompts, save, entities, personal } = await openPorts()
  const hosts = ['north', 'south'].map((label) => hostIn(personal, { label, address: '10.0.0.5' }))
  await save(...hosts)
  const policy = new HostKeyPolicy(deps)
  const machine = { ...PRESENTED, host: '10.0.0.5', port: 22, alias: '10.0.0.5' }
  // Meets a key as a connect would: known() first gives the alias for this host, and verify() then
  // gets the key under that alias. A null host stands for a connect without a saved host.
  const meet = async (host: number | null, publicKey: string, keyType = 'ssh-ed25519') => {
    const asked = prompts.asked.length
    const hostId = host === null ? null : hosts[host]!.id
    const { alias } = await policy.known(machine, { hostId, vaultId: personal.id })
    const key = { ...machine, alias, keyType, publicKey, fingerprintSha256: `SHA256:${publicKey}` }
    const outcome = await policy.verify(key, { hostId })
    const [question] = prompts.asked.slice(asked)
    return [outcome, question && 'sameAddress' in question.payload ? question.payload.sameAddress : undefined]
  }
  const [NORTH, SOUTH] = [0, 1]
  expect(await meet(NORTH, 'NORTH')).toEqual(['accepted', undefined])
  // With isOther, the person says that this is a different machine at the same address. South then
  // gets a key of its own, and North's stays.
  prompts.answers['hostkey-changed'] = () => ({ accept: true, isOther: true })
  expect(await meet(SOUTH, 'SOUTH')).toEqual(['accepted-apart', 'new-key'])
  // Rejecting from here on keeps the records unchanged, so the rows below do not depend on each
  // other.
  prompts.answers['hostkey-changed'] = () => ({ accept: false })
  // "their-key" means that the presented key is known for the other host, which hints at the wrong
  // network. ELSE belongs to neither, and South has its own key by now, so nothing is said about
  // the address.
  for (const [host, key, outcome] of [
    [NORTH, 'NORTH', ['match', undefined]],
    [SOUTH, 'SOUTH', ['match', undefined]],
    [NORTH, 'SOUTH', ['rejected', 'their-key']],
    [SOUTH, 'NORTH', ['rejected', 'their-key']],
    [null, 'SOUTH', ['rejected', 'their-key']],
    [SOUTH, 'ELSE', ['rejected', undefined]],
  ] as const)
    expect([host, key, await meet(host, key)]).toEqual([host, key, outcome])

  // Without a key of its own, the one is not taken for the other either.
  const keys = await entities.listAll('known_host')
  // Removes what North was saved under. South's key is kept apart and survives this, yet it must
  // not be accepted silently for North.
  await entities.delete(keys.filter(({ hostPattern }) => hostPattern === '10.0.0.5').map(({ id }) => id))
  prompts.answers['hostkey-new'] = () => ({ accept: false })
  expect(await meet(NORTH, 'SOUTH')).toEqual(['rejected', undefined])
})

test('a key that several connects meet at once is accepted for all of them, and saved once', async () => {
  const { deps, prompts, entities, personal } = await openPorts()
  const answers: PromiseWithResolvers<PromptResponse<'hostkey-new'>>[] = []
  prompts.answers['hostkey-new'] = () => {
    answers.push(Promise.withResolvers())
    return answers.at(-1)!.promise
  }
  const policy = new HostKeyPolicy(deps)
  const outcomes = [1, 2, 3].map(() => policy.verify(PRESENTED))
  // All three questions have to be open before the first answer. A connect that came later would
  // find the saved key and ask nothing.
  await expect.poll(() => answers.length).toBe(3)
  answers[0]!.resolve({ accept: false })
  // The second question is never answered: accepting the third settles it too. The rejection
  // before it holds for its own connect only.
  answers[2]!.resolve(yes)
  // The questions come in any order.
  expect((await Promise.all(outcomes)).toSorted()).toEqual(['accepted', 'accepted', 'rejected'])
  expect(await entities.list('known_host', personal.id)).toHaveLength(1)
})

test('an unexpected key that is trusted once is accepted for that connection alone', async () => {
  const { deps, prompts, save, personal } = await openPorts()
  // A saved key of another type makes the presented one unexpected instead of simply new.
  await save(known(personal.id, { keyType: 'ssh-rsa' }))
  const answers: PromiseWithResolvers<PromptResponse<'hostkey-new'>>[] = []
  prompts.answers['hostkey-new'] = () => {
    answers.push(Promise.withResolvers())
    return answers.at(-1)!.promise
  }
  const policy = new HostKeyPolicy(deps)
  const outcomes = [1, 2].map(() => policy.verify(PRESENTED))
  await expect.poll(() => answers.length).toBe(2)
  answers[0]!.resolve({ accept: true, once: true })
  // The other connect is still waiting at this point. Its own answer below leads to "rejected",
  // which shows that trust for one connection was not passed on.
  expect(await Promise.race(outcomes)).toBe('accepted-unexpected')
  answers[1]!.resolve({ accept: false })
  expect((await Promise.all(outcomes)).toSorted()).toEqual(['accepted-unexpected', 'rejected'])
})

test('of two hosts with one address, each is asked about a changed key', async () => {
  const { deps, prompts, save, personal } = await openPorts()
  const hosts = ['north', 'south'].map((label) =>
    hostIn(personal, { label, address: 'web', config: { sshPort: 2222 } }),
  )
  // Both hosts lead to "[web]:2222" and share this one record with OLD0, so NEW0 counts as changed
  // for each of them.
  await save(...hosts, known(personal.id, {}))
  const answers: PromiseWithResolvers<PromptResponse<'hostkey-changed'>>[] = []
  prompts.answers['hostkey-changed'] = () => {
    answers.push(Promise.withResolvers())
    return answers.at(-1)!.promise
  }
  const policy = new HostKeyPolicy(deps)
  const outcomes = hosts.map(({ id: hostId }) => policy.verify(PRESENTED, { hostId }))
  await expect.poll(() => answers.length).toBe(2)
  // Calling it another machine is an answer about one host. The second host keeps its question
  // open and can still reject the same key.
  answers[0]!.resolve({ accept: true, isOther: true })
  expect(await Promise.race(outcomes)).toBe('accepted-apart')
  answers[1]!.resolve({ accept: false })
  expect((await Promise.all(outcomes)).toSorted()).toEqual(['accepted-apart', 'rejected'])
})
