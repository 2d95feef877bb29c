/*
 * Runs the ssh_config parser on small texts held in memory and compares the hosts, notes and
 * missing includes that it returns. The tests share one helper, which also parses the text again
 * for each host by name, so each case checks both ways of reading. They cover which lines take
 * effect, the route to a host, included files and the version of a host.
 */
import { expect, test } from 'vitest'
import { parseLinkedConfig } from './linked.ts'

/**
 * Other files are keyed by full path. An unknown path reads as null and a wildcard finds nothing,
 * which is how a test gets a missing include.
 */
async function read(main: string, others: Record<string, string> = {}) {
  const files = new Map(Object.entries({ '/ssh/config': main, ...others }))
  const reader = { read: async (path: string) => files.get(path) ?? null, glob: async () => [] }
  const config = await parseLinkedConfig('/ssh/config', reader)
  // Looked up by its name alone, a host is the same.
  for (const host of config.hosts)
    expect((await parseLinkedConfig('/ssh/config', reader, [host.alias])).hosts).toEqual([host])
  return config
}

test('every line of a host is used, or has a reason why not', async () => {
  const { hosts } = await read(`Host db
  Port 0x16
  Port 22
  ProxyCommand nc "%h" %p
  ProxyJump gate
  ForwardAgent ~/agent.sock
  RemoteForward 0 localhost:22
  DynamicForward 1080
Match exec true
  User nobody
Host *
  LocalForward 1 a:2
  IdentityFile none
  IdentityFile ~/work
  StrictHostKeyChecking no
  ControlMaster auto
  constructor x
Match host other
  Port 1`)
  expect(hosts).toMatchObject([
    { proxyCommand: 'nc "%h" %p', identityFiles: ['~/work'], forwards: [{ kind: 'dynamic', bindPort: 1080 }] },
  ])
  expect(hosts[0]!.notes.map(({ line, reason }) => `${line} ${reason}`).join()).toBe(
    '2 invalid,3 overridden,5 proxy-conflict,6 forward-agent-path,7 invalid,10 match-block,12 pattern-forward,' +
      '15 host-keys,16 connection-sharing,17 not-used',
  )
})

// The lines follow "Host db", so "%n" becomes "db", while "%%n" and "%h" stay as written. When two
// undecidable Match blocks name different jump hosts, the expected hop is one that cannot resolve,
// not a guess between them.
test.each([
  ['ProxyJump gate\nProxyCommand nc', { proxyJump: 'gate', proxyCommand: undefined }],
  ['ProxyJump none\nProxyCommand nc', { proxyJump: undefined, proxyCommand: 'nc' }],
  ['HostName 10.0.0.5\nProxyCommand tunnel %n %%n %h', { proxyCommand: 'tunnel db %%n %h' }],
  ['ProxyCommand none\nProxyJump gate', { proxyJump: undefined, proxyCommand: undefined }],
  // Only ssh can tell whether these Match lines apply, but a direct connection could reach another machine.
  ['Match exec away\nProxyJump gate', { proxyJump: 'gate', proxyCommand: undefined }],
  ['Match exec away\nProxyCommand nc', { proxyJump: undefined, proxyCommand: 'nc' }],
  ['Match exec office\nProxyJump none\nMatch all\nProxyJump gate', { proxyJump: 'gate' }],
  ['ProxyJump none\nMatch exec away\nProxyJump gate', { proxyJump: undefined }],
  ['Match tagged far\nProxyJump gate', { proxyJump: undefined }],
  ['Match exec a\nProxyJump a\nMatch exec b\nProxyJump b', { proxyJump: 'missing-jump-host.invalid' }],
])('%j leads the way that ssh takes', async (lines, way) => {
  const { hosts } = await read(`Host db\n${lines}`)
  // The defaults are needed because `toMatchObject` does not accept a missing property where
  // undefined is expected.
  expect({ proxyJump: undefined, proxyCommand: undefined, ...hosts[0] }).toMatchObject(way)
})

// The ";" would end the command in a shell, so the token is kept instead of the alias.
test('a name that a shell would misread stays out of the ProxyCommand', async () => {
  const { hosts } = await read('Host db;id\nProxyCommand tunnel %n')
  expect(hosts).toMatchObject([{ proxyCommand: 'tunnel %n' }])
})

test('Include paths are relative to the main file, and only its own hosts can be edited', async () => {
  // "d/b" inside "/ssh/d/a" must lead to "/ssh/d/b", not "/ssh/d/d/b". Host "b" comes first
  // because its Include precedes "own".
  const { hosts, missingIncludes } = await read('Include d/a\nHost own', {
    '/ssh/d/a': 'Include d/b no*',
    '/ssh/d/b': 'Host b',
  })
  expect(hosts).toMatchObject([
    { alias: 'b', file: '/ssh/d/b', readOnly: true },
    { alias: 'own', line: 2, readOnly: false },
  ])
  expect(missingIncludes).toEqual([{ file: '/ssh/d/a', line: 1, pattern: 'no*' }])
})

test('the version changes only with the values that are used', async () => {
  const texts = ['Host a', '# why\nHost a\nCompression yes', 'Host a\nPort 2', 'Host a\nDynamicForward 1']
  const [plain, ...others] = await Promise.all(texts.map(async (text) => (await read(text)).hosts[0]!.version))
  expect(others.map((version) => version === plain)).toEqual([true, false, false])
})
