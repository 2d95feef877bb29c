import { expect, test } from 'vitest'
import { ConfigOverrides } from './host-config.ts'
import { newId } from '../ids.ts'
import { Group, Host } from './hosts.ts'

const ids = (count: number): string[] => Array.from({ length: count }, newId)

test('valid values are kept unchanged', () => {
  const accepted: ConfigOverrides[] = [
    {},
    { hostChain: ids(8), env: { _A1: 'x'.repeat(4096) }, notify: ['x'.repeat(32)] },
    { moshPortRange: '60000:61000', tmuxSession: 'x'.repeat(64), knockSequence: null, keepaliveIntervalSec: 0 },
    { proxy: { type: 'socks4', host: 'proxy.example', port: 1080, username: 'me' } },
    ...['00:11:22:33:44:55', '00-11-22-33-44-ff', '0011.2233.44FF', '0011223344ff'].map((wakeMac) => ({ wakeMac })),
  ]
  for (const config of accepted) expect(ConfigOverrides.parse(config)).toEqual(config)
})

test.each([
  [{ hostChain: ids(9) }],
  [{ env: { '1ABC': '' } }],
  [{ env: { '': '' } }],
  [{ env: { A: 'x'.repeat(4097) } }],
  [{ moshPortRange: '60000-61000' }],
  [{ moshPortRange: ':60000' }],
  [{ fontSize: 12.5 }],
  [{ keepaliveCountMax: 0 }],
  [{ notify: Array(17).fill('bell') }],
  [{ tmuxSession: 'a.b' }],
  [{ wakeMac: '00:11-22:33-44:55' }],
  [{ wakeMac: '00:11:22:33:44' }],
  [{ proxy: { type: 'socks5', host: 'proxy.example' } }],
  [{ sshPort: null }],
])('%j is refused', (config) => expect(ConfigOverrides.safeParse(config).success).toBe(false))

test('no text of a host or group is endless', () => {
  const endless = 'x'.repeat(1e5)
  for (const { shape } of [ConfigOverrides, Host, Group])
    for (const [name, field] of Object.entries(shape))
      expect([name, field.safeParse(endless).success]).toEqual([name, false])
  const proxy = { type: 'http', host: 'proxy.example', port: 8080 }
  for (const config of [
    { env: { [endless]: '' } },
    { proxy: { ...proxy, username: endless } },
    { proxy: { ...proxy, password: endless } },
  ])
    expect(ConfigOverrides.safeParse(config).success).toBe(false)
})

test('too many variables are counted, and not looked at one by one', () => {
  const env = Object.fromEntries(ids(1001).map((id) => [id, 1]))
  expect(ConfigOverrides.safeParse({ env }).error?.issues).toMatchObject([{ path: ['env'] }])
})

test('an invalid knock sequence is named in the error, and retired keys are removed', () => {
  expect(ConfigOverrides.safeParse({ knockSequence: '22:sctp' }).error?.issues).toMatchObject([
    { path: ['knockSequence'], message: 'Not a knock sequence' },
  ])
  expect(ConfigOverrides.parse({ telnetPassword: 'x', sshPort: 22 })).toEqual({ sshPort: 22 })
})
