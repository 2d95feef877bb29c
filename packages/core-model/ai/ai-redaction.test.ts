/*
 * Checks that secrets are replaced before the texts are cut to their limits, and that the spans
 * keep matching the resulting text. Most cases go through `redactPrompt`, which sends a prompt
 * alone; the others add a selection or context, because the selection is searched both together
 * with the prompt and by itself.
 */
import { expect, test } from 'vitest'
import { clampRedacted, redactAiRequest } from './ai-redaction.ts'
import { entitySecretValues } from '../records/entity-secrets.ts'
import { Host } from '../hosts/hosts.ts'
import { newId } from '../ids.ts'
import { aiSecretMatcher } from './secrets.ts'

const none = aiSecretMatcher([])
const redactPrompt = (prompt: string, secrets: string[] = []) =>
  redactAiRequest({ prompt }, aiSecretMatcher(secrets), 8192).prompt

test('each secret is replaced by a placeholder, with its position and kind', () => {
  // Spans are positions in the redacted text. The first placeholder starts at 15 and is 10 long,
  // so it ends at 25; the 12 characters of ` psql, then ` put the second at 37.
  expect(redactPrompt('run PGPASSWORD=abc psql, then hunter2', ['hunter2'])).toEqual({
    text: 'run PGPASSWORD=[REDACTED] psql, then [REDACTED]',
    spans: [
      { start: 15, end: 25, kind: 'env-secret' },
      { start: 37, end: 47, kind: 'vault-secret' },
    ],
  })
  expect(redactPrompt('')).toEqual({ text: '', spans: [] })
})

// Ranges with only whitespace between them merge into one span. An existing placeholder splits the
// range around it instead, and gets no span of its own.
test.each([
  ['secrets with only blanks between', 'hunter2 \n hunter3', '[REDACTED]', 1],
  ['a placeholder that was there', 'TOKEN=[REDACTED] x', 'TOKEN=[REDACTED] x', 0],
  ['one inside a secret', 'Authorization: aa [REDACTED] bb', 'Authorization: [REDACTED][REDACTED][REDACTED]', 2],
])('%s', (_, prompt, text, spans) => {
  const redacted = redactPrompt(prompt, ['hunter2', 'hunter3'])
  expect([redacted.text, redacted.spans.length]).toEqual([text, spans])
})

// The prompt limit is 4096. A secret that starts at 4090 is replaced whole, so the result is 4100
// long, and nothing after the placeholder is kept. The emoji takes two UTF-16 units, of which only
// one would fit, so it is left out entirely.
test.each([
  ['a plain text', 'x'.repeat(5000), 'x'.repeat(4096)],
  ['a stored secret across the cut', `${'.'.repeat(4090)}${'long'.repeat(4000)}`, `${'.'.repeat(4090)}[REDACTED]`],
  [
    'a token across the cut',
    `${'.'.repeat(4090)}eyJ${'a'.repeat(5000)}.${'b'.repeat(20)}.${'c'.repeat(20)}`,
    `${'.'.repeat(4090)}[REDACTED]`,
  ],
  ['a secret after it', `${'.'.repeat(4096)}hunter2`, '.'.repeat(4096)],
  ['half an emoji', `${'.'.repeat(4095)}🚀`, '.'.repeat(4095)],
])('%s is truncated without revealing part of a secret', (_, prompt, text) => {
  expect(redactPrompt(prompt, ['long'.repeat(4000), 'hunter2']).text).toBe(text)
})

// The two texts are searched joined by a space, as `--password abc`. The range found there is then
// shifted back, so that it starts at 0 in the selection.
test('a password option at the end of the prompt redacts its value at the start of the selection', () => {
  const { prompt, selectedText, context } = redactAiRequest(
    { prompt: 'what is wrong with --password', selectedText: 'abc --user me', context: 'Linux, TOKEN=a' },
    none,
    8192,
  )
  expect(prompt.text).toBe('what is wrong with --password')
  expect(selectedText).toEqual({ text: '[REDACTED] --user me', spans: [{ start: 0, end: 10, kind: 'password' }] })
  expect(context?.text).toBe('Linux, TOKEN=[REDACTED]')
})

// In the joined text `password` follows `explain ` on the same line, so a pattern that needs the
// start of a line can match only in the separate search.
test('the selection is also searched by itself, so that its lines are recognized', () => {
  const { selectedText } = redactAiRequest({ prompt: 'explain', selectedText: 'password abc\n' }, none, 8192)
  expect(selectedText?.text).toBe('password [REDACTED]\n')
})

test('truncating to a number of bytes keeps whole characters and shortens the spans', () => {
  // In UTF-8 this is 1 + 2 + 10 = 13 bytes. With 5, two characters of the placeholder remain and
  // the span shrinks to 2 to 4. With 2, the `é` does not fit, and the emptied span is removed.
  const redacted = { text: 'aé[REDACTED]', spans: [{ start: 2, end: 12, kind: 'token' as const }] }
  expect(clampRedacted(redacted, 13)).toEqual(redacted)
  expect(clampRedacted(redacted, 5)).toEqual({ text: 'aé[R', spans: [{ start: 2, end: 4, kind: 'token' }] })
  expect(clampRedacted(redacted, 2)).toEqual({ text: 'a', spans: [] })
})

test('the secrets of a host are its password and that of its proxy', () => {
  const host = Host.parse({
    type: 'host',
    id: newId(),
    vaultId: newId(),
    createdAt: 0,
    updatedAt: 0,
    label: 'a',
    address: 'a.example',
    parentGroupId: null,
    tagIds: [],
    notes: '',
    config: { password: 'one', proxy: { type: 'http', host: 'b.example', port: 1, password: 'two' }, username: 'me' },
  })
  expect(entitySecretValues(host)).toEqual(['one', 'two'])
  expect(entitySecretValues({ ...host, config: { password: '' } })).toEqual([])
})
