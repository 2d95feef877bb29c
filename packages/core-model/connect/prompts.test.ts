/*
 * Checks the messages that carry questions to a person and answers back. Requests and answers are
 * treated differently: an unknown field in a request is dropped, but one in an answer makes it
 * invalid. The valid payloads defined first are reused, slightly damaged, in the table of
 * refusals.
 */
import { expect, test } from 'vitest'
import { PROMPT_KINDS, PromptRequestMessage, PromptRespondMessage } from './prompts.ts'

const hostId = '0190a1b2-0000-7000-8000-000000000000'
/**
 * Complete for `hostkey-new`. A `hostkey-changed` request also needs `oldFingerprintSha256`, so
 * this object alone is refused there.
 */
const hostkey = {
  connId: 'conn_1',
  hop: 0,
  label: 'web',
  host: 'web.example',
  port: 22,
  alias: 'web.example',
  keyType: 'ssh-ed25519',
  publicKey: 'AAAA',
  fingerprintSha256: 'SHA256:a',
  fingerprintMd5: 'MD5:a',
  canReplace: true,
}
const file = { name: 'a', path: '/a', type: 'file', size: 1, mode: 33188, mtime: 0, hidden: false }
const auth = {
  connId: 'conn_1',
  hop: 0,
  label: 'web',
  kind: 'keyboard-interactive',
  asksForUsername: true,
  name: 'Username',
  instruction: '',
  prompts: [{ prompt: 'Username:', echo: true }],
  canSave: true,
}
const change = { field: 'address', before: 'a', after: 'b' }
const teamHost = { hostId, label: 'web', changedBy: null, changedByName: null, changedAt: 0, changes: [change] }

/**
 * Looked up by kind, so each entry of `PROMPT_KINDS` needs a payload here.
 */
const payloads = {
  'hostkey-new': hostkey,
  'hostkey-changed': { ...hostkey, oldFingerprintSha256: 'SHA256:b' },
  auth,
  passphrase: { keyRef: 'key_1', attempt: 1 },
  'xfer-conflict': { xferId: 'edit_1', path: '/a', existing: file, incoming: file },
  'save-credentials': { hostId },
  notice: { title: 'Recording stopped', message: 'a', detail: 'b', confirmLabel: 'Record', cancelLabel: 'Not now' },
  'team-host-changed': teamHost,
}

test.each(PROMPT_KINDS)('a %s request drops unknown fields', (kind) => {
  const message = { promptId: 'p', kind, payload: payloads[kind] }
  expect(PromptRequestMessage.parse({ ...message, payload: { ...payloads[kind], extra: 1 } })).toEqual(message)
})

// Each row breaks one rule: a required field is absent, a count that starts at 1 is 0, the list of
// changes is empty, a field is not one that people approve, or the kind is unknown.
test.each([
  ['hostkey-changed', hostkey],
  ['auth', { ...auth, attemptsLeft: 0 }],
  ['passphrase', { keyRef: 'key_1', attempt: 0 }],
  ['team-host-changed', { ...teamHost, changes: [] }],
  ['team-host-changed', { ...teamHost, changes: [{ ...change, field: 'notes' }] }],
  ['other', {}],
])('a %s request with %j is refused', (kind, payload) => {
  expect(PromptRequestMessage.safeParse({ promptId: 'p', kind, payload }).success).toBe(false)
})

// `once` is known only for a new host key. An `auth` answer is either answers or a cancellation,
// so a mixture fits neither form.
test.each([
  ['hostkey-new', { accept: true, once: true }, true],
  ['hostkey-new', { accept: true, always: true }, false],
  ['hostkey-changed', { accept: true, once: true }, false],
  ['auth', { answers: ['me'], save: true }, true],
  ['auth', { cancel: true }, true],
  ['auth', { cancel: true, answers: [] }, false],
  ['auth', { cancel: false }, false],
  ['passphrase', { passphrase: 'x', remember: true }, true],
  ['passphrase', { answers: ['x'] }, false],
  ['xfer-conflict', { action: 'cancel', applyToAll: false }, true],
  ['save-credentials', { save: false }, true],
  ['team-host-changed', { accept: true }, true],
])('a %s answer %j is valid: %s', (kind, response, isValid) => {
  expect(PromptRespondMessage.safeParse({ promptId: 'p', kind, response }).success).toBe(isValid)
})
