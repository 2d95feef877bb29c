/*
 * Checks when a session offers completions, with a real local shell and a real SSH server. Each
 * test opens a session, probes whether completion is available and for what reason not, and then
 * asks for suggestions. If completion is off, the answer must be the complete empty one in
 * `NOTHING`, and not an error.
 */
import { afterAll, beforeAll, expect, test } from 'vitest'
import type { ConfigOverrides } from '#core-model/hosts/host-config'
import { addTrustedHost, containerForTest, LOCAL_SHELL } from '../../../test/main/container.ts'
import { openRequest } from '../../../test/core/sessions.ts'
import { type SshServer, startSshServer } from '../../../test/servers/sshd.ts'

let server: SshServer
beforeAll(async () => {
  // The terminal takes the only session channel that the server allows, so none is left for
  // completion.
  server = await startSshServer({ config: ['MaxSessions 1'] })
})
afterAll(() => server.stop())

const QUESTION = { line: 'git chec', cwd: null, ai: false, wait: true, ran: [] }
const NOTHING = {
  line: 'git chec',
  items: [],
  ghost: null,
  afterTab: null,
  hasViKeys: false,
  tokenStart: 0,
  pending: false,
}

test('a local shell has completions until the setting is turned off', async () => {
  const main = await containerForTest()
  // The folder decides the later answer: `ls shar` can become `ls share/` because the shell starts
  // in `/usr`.
  const { sessionId } = await main.invoke('session.open', { ...LOCAL_SHELL, target: { local: { cwd: '/usr' } } })
  const suggest = (line: string) => main.invoke('autocomplete.suggest', { ...QUESTION, sessionId, line })
  expect(await main.invoke('session.probeAutocomplete', { sessionId })).toEqual({ enabled: true })
  expect((await suggest('git chec')).items).toMatchObject([{ label: 'checkout' }])
  // Until the shell has started, another program is in the foreground.
  const afterEnter = { ...QUESTION, sessionId, line: 'ls shar', ran: [null] }
  await expect
    .poll(async () => (await main.invoke('autocomplete.suggest', afterEnter)).items)
    .toMatchObject([{ line: 'ls share/' }])

  // The setting applies to the session that is already open.
  await main.invoke('settings.set', { patch: { autocomplete: false } })
  expect(await suggest('git chec')).toEqual(NOTHING)
  const reason = 'Autocomplete is turned off in settings'
  expect(await main.invoke('session.probeAutocomplete', { sessionId })).toEqual({ enabled: false, reason })
})

// The first host turns completion off itself. The second leaves it on, so the limit of the server
// is what rules it out.
test.each<[string, ConfigOverrides]>([
  ['Autocomplete is turned off for this host', { autocomplete: false }],
  ['Autocomplete disabled: server allows one session channel', {}],
])('a host has no completion: %s', async (reason, config) => {
  const main = await containerForTest()
  const { id: hostId } = await addTrustedHost(main, server, config)
  const { sessionId } = await main.invoke('session.open', openRequest({ hostId }))
  // The probe depends on what the server allows, so the connection has to be ready first.
  await main.until('session.state', ({ state }) => state === 'ready')
  expect(await main.invoke('session.probeAutocomplete', { sessionId })).toEqual({ enabled: false, reason })
  expect(await main.invoke('autocomplete.suggest', { ...QUESTION, sessionId })).toEqual(NOTHING)
})
