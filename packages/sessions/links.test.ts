import { expect, test, vi } from 'vitest'
import { LinkHandler, memoryProtocols } from './links.ts'

function handler(registrar = memoryProtocols()) {
  const state = { isEnabled: true, isReady: true, notices: 0 }
  const links = new LinkHandler({
    registrar,
    enabled: () => state.isEnabled,
    ready: () => state.isReady,
    notify: () => state.notices++,
  })
  return { links, state }
}

test('a link is parsed without its password and delivered once', () => {
  const { links, state } = handler()
  const answers = ['SSH://alice:secret@db1:2222', 'https://db1', 'ssh://db1:0'].map((url) => links.receive(url))
  expect(answers).toEqual([true, false, false])
  expect(state.notices).toBe(1)
  expect(links.take()).toEqual([
    {
      protocol: 'ssh',
      username: 'alice',
      address: 'db1',
      port: 2222,
      jump: [],
      keyFiles: [],
      unsupported: ['password'],
    },
  ])
  expect(links.take()).toEqual([])
})

test('while locked, the newest eight links wait, also those typed without a registration', () => {
  const { links, state } = handler()
  Object.assign(state, { isReady: false, isEnabled: false })
  for (let n = 0; n < 12; n++) links.receive(`sftp://h${n}`)
  state.isReady = true
  links.release()
  expect(links.take().map(({ address }) => address)).toEqual(['h4', 'h5', 'h6', 'h7', 'h8', 'h9', 'h10', 'h11'])
})

test('a link that no window took before locking is announced again after unlocking', () => {
  const { links, state } = handler()
  links.receive('telnet://switch')
  state.isReady = false
  expect(links.take()).toEqual([])
  state.isReady = true
  links.release()
  expect([state.notices, links.take().length]).toEqual([2, 1])
})

test("the registration follows the setting, and another program's registration is not changed", async () => {
  const registrar = memoryProtocols()
  const remove = vi.spyOn(registrar, 'remove')
  const { links, state } = handler(registrar)
  expect(await links.sync()).toEqual({ enabled: true, registered: true })
  state.isReady = false
  expect(await links.sync()).toEqual({ enabled: false, registered: true })
  Object.assign(state, { isReady: true, isEnabled: false })
  expect(await links.sync()).toEqual({ enabled: false, registered: false })
  await links.sync()
  expect(remove).toHaveBeenCalledTimes(1)
})
