/*
 * Runs sample payloads and answers through the `in` and `out` schemas of `invokeContract`, without
 * calling a handler. The tables cover both directions: secrets dropped from answers, payloads kept
 * unchanged, and bad input or output refused, in some cases with an exact message. The last test
 * walks the request, send and event contracts to see how their length limits count.
 */
import { expect, test } from 'vitest'
import { z } from 'zod'
import { newId } from '#core-model/ids'
import { defaultSettings } from '#core-model/settings/settings'
import type { InvokeChannel } from './channels.ts'
import { invokeContract } from './invoke.ts'
import { eventContract, sendContract } from './messages.ts'

const id = newId()
/**
 * Spread into the key, identity and credential samples below. One id serves as both record and
 * vault id, since the schemas look at single records and not at how they relate.
 */
const record = { id, vaultId: id, createdAt: 1, updatedAt: 2 }
const row = { revision: 3, dirty: false, localOnly: true }
/**
 * Holds no private key, so it serves both as the expected answer of `entities.get` and as a
 * payload that `entities.save` has to accept.
 */
const key = {
  ...record,
  type: 'key',
  label: 'deploy',
  keyType: 'ed25519',
  bits: 256,
  publicKey: 'ssh-ed25519 AAAA',
  fingerprintSha256: 'SHA256:x',
  comment: '',
  encrypted: false,
  source: 'generated',
}
const identity = { ...record, type: 'identity', label: 'ops', username: 'ops', keyId: null }
const keyFile = { draftId: 'k1', path: '~/.ssh/id_ed25519' }
/**
 * The form that a window may receive. The test adds `content` and `identities` to a copy and
 * expects exactly this object back.
 */
const preview = {
  previewId: 'p',
  draft: {
    source: 'ssh_config',
    stats: { hosts: 1, groups: 0, rules: 0, skipped: 0 },
    warnings: [],
    keysToParse: [keyFile],
  },
  conflicts: [],
  extras: [],
}
const credential = { ...record, type: 'personal_credential', targetHostId: id }

test.each<[InvokeChannel, given: object, answered: object]>([
  [
    'entities.get',
    { ...key, ...row, privateKey: 'secret', passphrase: 'secret', hasPrivateKey: true },
    { ...key, ...row, hasPrivateKey: true },
  ],
  ['entities.save', { ...identity, ...row, password: 'secret' }, { ...identity, ...row }],
  [
    'import.preview',
    {
      ...preview,
      draft: { ...preview.draft, keysToParse: [{ ...keyFile, content: 'secret' }], identities: ['secret'] },
    },
    preview,
  ],
  [
    'settings.get',
    { ...defaultSettings(), 'security.appLock': { enabled: true, pinHash: 'secret', salt: 'secret' } },
    { ...defaultSettings(), 'security.appLock': { enabled: true } },
  ],
  ['entities.list', [{ ...credential, ...row, password: 'secret' }], [{ ...credential, ...row }]],
])('%s removes secrets from the response of its handler', (channel, given, answered) => {
  // A failed parse leaves `data` undefined, so this also proves that the extra fields are removed
  // and not refused.
  expect(invokeContract[channel].out.safeParse(given).data).toEqual(answered)
})

test.each<[InvokeChannel, payload: object]>([
  ['settings.set', { patch: {} }],
  ['entities.save', { entity: key }],
  ['entities.save', { entity: identity }],
  ['entities.moveToGroup', { ids: [id], parentGroupId: null }],
  ['auth.sso.config', { serverUrl: 'https://example.org' }],
  ['auth.passkey.start', { serverUrl: 'https://example.org' }],
  [
    'tmux.change',
    {
      place: { hostId: id },
      change: { op: 'rename-window', id: '@1', session: { id: '$1', created: 1 }, name: 'a:b' },
    },
  ],
  ['teams.policy.set', { teamId: id, key: 'lock.required', value: null }],
])('%s accepts %j unchanged', (channel, payload) => {
  // Comparing the data, and not just the success, also catches a schema that accepts a payload but
  // silently drops or changes one of its fields.
  expect(invokeContract[channel].in.safeParse(payload).data).toEqual(payload)
})

test.each<[InvokeChannel, payload: unknown]>([
  ['vaults.list', {}],
  ['settings.set', { patch: { colour: 'red' } }],
  ['entities.get', { id: null }],
  ['entities.moveToGroup', { ids: [id] }],
  ['fs.list', { target: { kind: 'local' }, path: '/', depth: 2 }],
  ['sftp.open', { sessionId: 'sess_1', hostId: id }],
])('%s refuses %j', (channel, payload) => {
  expect(invokeContract[channel].in.safeParse(payload).success).toBe(false)
})

test.each<[InvokeChannel, payload: object, message: string]>([
  ['keys.parse', { data: 'key', filePath: '/key' }, 'Exactly one of data or filePath is required'],
  ['keys.import', { label: 'deploy' }, 'Exactly one of data or filePath is required'],
  ['tmux.change', { place: { hostId: id }, change: { op: 'new-session', name: 'a:b' } }, 'Not a tmux name'],
  [
    'account.restore',
    { serverUrl: 'http://example.org', email: 'a@example.org', password: 'x' },
    'serverUrl must be https (http only for localhost)',
  ],
  [
    'sftp.trash.remove',
    { sftpId: 's', item: { id: '..', name: 'a', originalPath: null, type: 'file', size: 0, deletedAt: null } },
    'a name, not a path',
  ],
])('%s describes the error in %j', (channel, payload, message) => {
  // `toMatchObject` compares the length of arrays too, so the payload must cause exactly this one
  // issue.
  expect(invokeContract[channel].in.safeParse(payload).error?.issues).toMatchObject([{ message }])
})

test.each<[InvokeChannel, answer: unknown]>([
  ['entities.delete', null],
  [
    'fwd.status',
    [{ ruleId: id, state: 'error', activeConnections: 0, error: { code: 1, kind: 'X', message: '', data: {} } }],
  ],
  ['profiles.list', { active: '-work', profiles: [] }],
])('%s refuses %j as a response', (channel, answer) => {
  expect(invokeContract[channel].out.safeParse(answer).success).toBe(false)
})

test('every length limit counts UTF-16 code units', () => {
  const requests = Object.entries(invokeContract).flatMap(([name, both]) =>
    Object.values(both).map((schema) => [name, schema] as const),
  )
  // Keyed by the schema object, so a schema that several channels share is reported once, with the
  // place where it was last seen.
  const loose = new Map<unknown, string>()
  /** Includes the intermediate schemas of transformations, which have no checks. */
  const steps = new Set<unknown>()
  for (const [name, schema] of [...requests, ...Object.entries(sendContract), ...Object.entries(eventContract)])
    z.toJSONSchema(schema as z.ZodType, {
      io: 'input',
      unrepresentable: 'any',
      // Called for each schema that the conversion visits, nested ones included. The JSON schema
      // is used only to find the limit; the check itself runs on the zod schema.
      override: ({ zodSchema, jsonSchema: { maxLength }, path }) => {
        steps.add(zodSchema._zod.parent)
        if (!maxLength) return
        // The emoji is one code point but two UTF-16 code units. For a limit of 5 this makes 3
        // emojis: 6 units, which is too long, but only 3 code points, which a limit that counts
        // code points would let through.
        const tooLong = '😀'.repeat((maxLength >> 1) + 1)
        // A refused text gives undefined, and a shortened one differs from the input. Only a
        // schema that returns the whole text is too loose.
        if (z.safeParse(zodSchema, tooLong).data === tooLong) loose.set(zodSchema, `${name} ${path.join('.')}`)
      },
    })
  // Filtered only now, because `steps` is complete only after every contract has been walked.
  expect([...loose].flatMap(([schema, place]) => (steps.has(schema) ? [] : place))).toEqual([])
})
