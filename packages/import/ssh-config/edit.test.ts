/*
 * Compares the whole text after a host is edited, added or removed, so a change to the spacing,
 * comments or line endings of any other line fails a case. The last table holds edits that must
 * throw.
 */
import { expect, test } from 'vitest'
import type { ForwardSpec } from '../addresses.ts'
import { addHostToConfig, editHostInConfig, type HostEdit, removeHostFromConfig } from './edit.ts'

const local = (bindAddress: string, destHost = 'db'): ForwardSpec => ({
  kind: 'local',
  bindAddress,
  bindPort: 8080,
  destHost,
  destPort: 5432,
})

// In the first case only the first port changes, because ssh uses the first value it finds. In the
// case with forwards, `localhost` equals an omitted bind address, so the line for 8080 stays as
// written, while the dynamic forward is not in the wanted list and goes. Where `Host a b` is
// shared, a change for `a` moves to a block of its own above, and `b` keeps the old settings.
test.each<[string, HostEdit, string]>([
  ['Host a\n  port=22  # old\n  Port 23', { port: 2222 }, 'Host a\n  port=2222 # old\n  Port 23'],
  [
    'Host a\r\n\tPort 1\r\n\r\n# b\r\nHost b\r\n',
    { user: 'build bot' },
    'Host a\r\n\tPort 1\r\n\tUser "build bot"\r\n\r\n# b\r\nHost b\r\n',
  ],
  ['Host a\nHostName x\nhostname y\nMatch all\nHostName z', { hostName: null }, 'Host a\nMatch all\nHostName z'],
  [
    'Host a\n LocalForward 8080  db:5432\n DynamicForward 1080\n RemoteForward 1080\n RemoteForward /a /b\n',
    { forwards: [local('localhost'), local('::1')] },
    'Host a\n LocalForward 8080  db:5432\n RemoteForward 1080\n RemoteForward /a /b\n LocalForward [::1]:8080 db:5432\n',
  ],
  [
    'Host a b # a\nHost c\n ProxyJump aa,a@a:2 # why\n',
    { alias: 'new' },
    'Host new b # a\nHost c\n ProxyJump aa,a@new:2 # why\n',
  ],
  [
    'Host a b\n HostName x\n Port 1',
    { hostName: 'y', port: 2 },
    'Host a\n HostName y\n Port 2\n\nHost b\n HostName x\n Port 1',
  ],
  ['Host a b\n User u\n Port 1', { user: null }, 'Host a\n Port 1\n\nHost b\n User u\n Port 1'],
  ['Host a b\n User u\nHost a\n Port 1', { user: 'v' }, 'Host a\n User v\n\nHost b\n User u\nHost a\n Port 1'],
  [
    'Host z\n# both\nHost a b\n HostName %h.corp\n',
    { hostName: 'y' },
    'Host z\n\nHost a\n HostName y\n\n# both\nHost b\n HostName %h.corp\n',
  ],
  [
    'Host a b\n User u\nHost a\n DynamicForward 1080\nHost a\n LocalForward 8080 db:5432',
    { port: 2, forwards: [local('')] },
    'Host a b\n User u\nHost a\n Port 2\nHost a\n LocalForward 8080 db:5432',
  ],
])('%j with %j', (text, edit, edited) => {
  expect(editHostInConfig(text, 'a', edit)).toBe(edited)
})

// The new block has to come before `Host *`, whose values would otherwise win, and the comment
// above that line stays with it.
test.each([
  ['', 'NEW'],
  ['Host b', 'Host b\n\nNEW'],
  ['Host b\n# all\nHost * # rest\n User u\n', 'Host b\n\nNEW\n# all\nHost * # rest\n User u\n'],
])('a host is added to %j', (text, added) => {
  // The space in the name requires quotes, and `%` is doubled because ssh expands percent signs in
  // HostName. With no directive to copy from, the indentation is four spaces.
  const block = 'Host "my host"\n    HostName fe80::1%%eth0\n    ForwardAgent no\n'
  const edit = { hostName: 'fe80::1%eth0', forwardAgent: false }
  expect(addHostToConfig(text, 'my host', edit)).toBe(added.replace('NEW', block))
})

// A shared Host line loses just the name, while a block of `a` alone goes with the comment above
// it. In the last case, `Host !*` matches no host and keeps the Include line from becoming part of
// the block of `b`.
test.each([
  ['Host a b\n Port 1\n', 'Host b\n Port 1\n'],
  ['Host b\n\n# about a\nHost a # a\n Port 1\n\n\n# c\nHost c\n', 'Host b\n\n# c\nHost c\n'],
  ['Host b\n\nHost a\n Port 1\n\n', 'Host b\n'],
  ['Host a\n', ''],
  ['Host a\n Port 1\nHost b a\n User u\nHost a\n', 'Host b\n User u\n'],
  ['Host b\nHost a\n Port 1\n\nInclude more\n', 'Host b\nHost !*\nInclude more\n'],
])('a host is removed from %j', (text, rest) => {
  expect(removeHostFromConfig(text, 'a')).toBe(rest)
})

// A line break in a value would start a directive of its own, here a ProxyCommand.
test.each<[HostEdit, string]>([
  [{ alias: 'b' }, 'A Host block already names b'],
  [{ alias: '*' }, 'cannot be written'],
  [{ alias: '!c' }, 'cannot be written'],
  [{ alias: '$(id)' }, 'cannot be written'],
  [{ user: 'x\nProxyCommand id' }, 'cannot be written'],
  [{ forwards: [local('', 'db:1\nProxyCommand id #')] }, 'cannot be written'],
])('%j is refused', (edit, message) => {
  expect(() => editHostInConfig('Host a\nHost b\n ProxyJump a', 'a', edit)).toThrow(message)
})
