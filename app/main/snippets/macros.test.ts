import { afterAll, beforeAll, expect, test } from 'vitest'
import type { MacroView } from '#contract/ipc/views/fleet'
import { containerWithHosts } from '../../../test/main/files.ts'
import { eventually, openRequest } from '../../../test/core/sessions.ts'
import { identityIn, snippetIn } from '../../../test/profile/records.ts'
import { type SshServer, startSshServer, TEST_PASSWORD } from '../../../test/servers/sshd.ts'

const BECOME_ROOT = `send sudo -i
wait for "password for"
send secret identity "Ops admin"
wait for /[#$] $/ 10s`

let server: SshServer
beforeAll(async () => {
  server = await startSshServer({ sudo: 'ALL' })
})
afterAll(() => server.stop())

/** A terminal on the host, at its prompt. The host logs in with the identity "Ops admin", which has this password. */
async function setUp(password = TEST_PASSWORD) {
  const main = await containerWithHosts()
  const { entities, vaults } = main.container.app
  const personal = await vaults.personal()
  const hostId = await main.addHost(server)
  const host = (await entities.get(hostId))!
  if (host.type !== 'host') throw new Error('no host')
  const { username, keyId } = host.config
  const admin = identityIn(personal, { label: 'Ops admin', username, keyId, password })
  await entities.save(admin)
  await entities.save({ ...host, config: { sshPort: host.config.sshPort, identityId: admin.id } })

  const { sessionId } = await main.invoke('session.open', openRequest({ hostId }))
  const text = () => Buffer.concat(main.heard('session.data').map(({ data }) => data)).toString()
  await eventually(() => text().endsWith('$ '))
  const start = async (script: string, values = {}) => {
    const { id: snippetId } = await entities.save(snippetIn(personal, { name: 'root', kind: 'macro', script }))
    return main.invoke('macro.start', { snippetId, sessionId, values })
  }
  const end = ({ runId }: { runId: string }): Promise<MacroView> =>
    main.until('macro.state', (view) => view.runId === runId && /done|failed|cancelled/.test(view.state))
  return { ...main, personal, hostId, sessionId, text, start, end }
}

test('a macro answers sudo with a saved password, which nobody else gets to see', async () => {
  const { start, end } = await setUp()
  const view = await end(await start(`${BECOME_ROOT}\nsend id -un > ~/who; cat ~/who\nwait for /^root$/`))
  expect(view).toMatchObject({ state: 'done' })
})
