import { expect, test } from 'vitest'
import { parseConnectInput, quickConnectLabel, splitCommandWords } from './connect-input.ts'

const hop = (address: string, username: string | null = null, port: number | null = null) => ({
  username,
  address,
  port,
})

test.each([
  ['ops@db1:2222', hop('db1', 'ops', 2222)],
  ['a@b@db1', hop('db1', 'a@b')],
  ['db1:00022', hop('db1', null, 22)],
  ['fe80::1', hop('fe80::1')],
  ['[fe80::1%eth0]:22', hop('fe80::1%eth0', null, 22)],
  ['ssh', hop('ssh')],

  ['ssh://db1/', hop('db1')],
  ['TELNET://db1:23', { protocol: 'telnet', ...hop('db1', null, 23) }],
  ['sftp://db1/var?x=1#top', { protocol: 'sftp', ...hop('db1'), unsupported: ['/var', '?x=1', '#top'] }],
  ['ssh://[fe80::1%25eth0]', hop('fe80::1%eth0')],
  ['ssh://@db1', hop('db1')],
  ['ssh://m%C3%BC:secret@db1', { ...hop('db1', 'mü'), unsupported: ['password'] }],
  ['ssh://ops;x=1@db1', { ...hop('db1', 'ops'), unsupported: ['x=1'] }],

  [
    'ssh -p 2200 -J jump1,ops@jump2:2200 admin@target uptime -a',
    { ...hop('target', 'admin', 2200), jump: [hop('jump1'), hop('jump2', 'ops', 2200)], unsupported: ['uptime -a'] },
  ],
  ['ssh\tdb1', hop('db1')],
  ['ssh -p 2200 \\\n  ops@db1 \\\r\n-v', { ...hop('db1', 'ops', 2200), unsupported: ['-v'] }],
  ['ssh -J ssh://ops@jump:2200,b db1', { ...hop('db1'), jump: [hop('jump', 'ops', 2200), hop('b')] }],
  ['ssh -J j1 -J none db1', hop('db1')],
  ['ssh -oProxyJump=j1 -o "Port 2200" -o User=me db1', { ...hop('db1', 'me', 2200), jump: [hop('j1')] }],
  [
    'ssh -vAt -i id_rsa -o Compression=yes -oIdentityFile=~/k db1',
    { ...hop('db1'), keyFiles: ['id_rsa', '~/k'], unsupported: ['-v', '-A', '-t', '-o Compression=yes'] },
  ],
  ['ssh -l ops admin@db1', hop('db1', 'admin')],
  ['ssh -p 2200 db1:2222', hop('db1', null, 2200)],
  ['ssh -l ops -p 2200 ssh://admin@db1:2222', hop('db1', 'admin', 2222)],
  ['ssh db1 -p 2200', hop('db1', null, 2200)],
  ['ssh -- db1 -p 2200', { ...hop('db1'), unsupported: ['-p 2200'] }],
])('%j is parsed', (input, link) => {
  expect(parseConnectInput(input)).toEqual({
    ok: true,
    link: { protocol: 'ssh', jump: [], keyFiles: [], unsupported: [], ...link },
  })
})

test.each([
  [' ', 'empty'],
  ['@db1', 'invalid'],
  ['db1:', 'invalid'],
  ['db1:0', 'invalid'],
  ['db1:65536', 'invalid'],
  ['[db1]:22', 'invalid'],
  ['db1\u0007', 'invalid'],
  ['ssh://user@', 'noHost'],
  ['ssh://%zz@', 'invalid'],
  ['ssh://db1:', 'badPort'],
  ['ssh://db1:x', 'badPort'],
  ['ssh://[::1]:', 'badPort'],
  ['ssh://fe80::1', 'invalid'],
  ['ssh://a%0ab@db1', 'invalid'],
  ['ssh://db 1', 'invalid'],
  ['ssh -J a,,b db1', 'badJump'],
  ['ssh -J telnet://a db1', 'badJump'],
  ['https://sync.example.com/share/a1#b2.c3', 'shareLink'],
  ['ssh -F other.conf db1', 'otherWay'],
  ['ssh -o ProxyCommand="ssh -W %h:%p jump" db1', 'otherWay'],
  ['ssh -oHostName=10.0.0.5 db1', 'otherWay'],
  ['ssh -p', 'invalid'],
  ['ssh -p x', 'badPort'],
  ['ssh -v', 'noHost'],
  ["ssh 'my host'", 'invalid'],
  ['ssh "db1', 'invalid'],
])('%j is refused as %s', (input, error) => expect(parseConnectInput(input)).toEqual({ ok: false, error }))

test('words are split like in a shell', () => {
  const line = String.raw`a 'b \' "c \" \d \$"e '' \ f g\ `.trimEnd()
  expect(splitCommandWords(line)).toEqual(['a', 'b \\', 'c " \\d $e', '', ' f', 'g\\'])
})

test.each([
  [hop('::1', 'root', 2222), 'root@[::1]:2222'],
  [hop('::1', 'root', 22), 'root@::1'],
  [hop('db1', '', 2222), 'db1:2222'],
])('%j is labelled %s', (quick, label) => expect(quickConnectLabel(quick)).toBe(label))
