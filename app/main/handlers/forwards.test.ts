import { expect, onTestFinished, test } from 'vitest'
import type { ForwardKind } from '#core-model/records/forwards'
import { addTrustedHost } from '../../../test/main/container.ts'
import { installation } from '../../../test/main/installation.ts'
import { hostIn, ruleFor } from '../../../test/profile/records.ts'
import { freePort } from '../../../test/servers/servers.ts'
import { eventually } from '../../../test/core/sessions.ts'
import { startSshServer } from '../../../test/servers/sshd.ts'
import { startEcho } from '../../../test/servers/echo.ts'

test('whoever only looks at forwards does not start the session services', async () => {
  const { invoke, container } = await installation().start()
  const host = hostIn(await container.app.vaults.personal())
  const rule = ruleFor(host)
  for (const record of [host, rule]) await container.app.entities.save(record)
  await invoke('fwd.stop', { ruleId: rule.id })
  expect(await invoke('fwd.test', { ruleId: rule.id })).toEqual({ result: 'not-running' })
  await expect(invoke('fwd.test', { ruleId: host.id })).rejects.toMatchObject({ code: 'NOT_FOUND' })
  expect(container.liveSessions).toBeUndefined()
})

test('the test of a forward tells a destination that speaks from a silent one and from none', async () => {
  const [server, silent, main] = await Promise.all([startSshServer(), startEcho(), installation().start()])
  onTestFinished(() => {
    silent.stop()
    return server.stop()
  })
  const host = await addTrustedHost(main, server)
  const verdictOn = async (kind: ForwardKind, fields = {}) => {
    const { id: ruleId } = await main.container.app.entities.save(await silent.ruleVia(host, kind, fields))
    await main.invoke('fwd.start', { ruleId })
    await main.until('fwd.state', (status) => status.ruleId === ruleId && status.state === 'active')
    const { result } = await main.invoke('fwd.test', { ruleId })
    await main.invoke('fwd.stop', { ruleId })
    expect(await main.invoke('fwd.test', { ruleId })).toEqual({ result: 'not-running' })
    return result
  }
  for (const kind of ['local', 'remote'] as const) {
    expect(await verdictOn(kind, { destPort: server.port, bindAddress: '' })).toBe('reached')
    expect(await verdictOn(kind, { destPort: await freePort() })).toBe('closed')
  }
  expect([await verdictOn('local'), await verdictOn('dynamic')]).toEqual(['open', 'reached'])
  await eventually(() => server.children().length === 0)
})
