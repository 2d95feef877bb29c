/*
 * Runs the importers for each format on shared samples or short inline texts and compares the
 * drafts they return. `parse` supplies a fake file reader and passes the result through the
 * `ImportDraft` schema, so a malformed draft fails in any test that uses it. `outline` then
 * reduces a draft to names, settings and messages, which keeps the expectations independent of
 * generated ids. Later tests cover what holds for every format: limits, damaged input, and the
 * worker giving the same result as the parser.
 */
import { expect, test } from 'vitest'
import { ImportDraft, ImportKind } from '#core-model/records/import-records'
import { missingKeyFiles } from '#core-model/records/unread-keys'
import type { ImportInput } from '#services/context'
import { SAMPLES } from '../../test/import/samples.ts'
import { coreImport } from './importer.ts'
import { parseImport } from './parse.ts'

/**
 * `content` defaults to the sample of that format, and `more` adds the remaining input, such as
 * files or a column mapping.
 */
async function parse(kind: ImportKind, content = SAMPLES[kind], more: Partial<ImportInput> = {}) {
  // Only "~/key" can be read. Any other path gives null, which is how a key file that doesn't
  // exist is tested.
  const readFile = async (path: string) => (path === '~/key' ? 'KEY' : null)
  return ImportDraft.parse(await parseImport(kind, { content, ...more }, readFile))
}

/** Replaces draft ids by names, and omits empty values. */
function outline({ groups, hosts, rules, keysToParse, warnings, stats }: ImportDraft) {
  // Builds the path from the top down, with a slash behind each group. A host at the top level has
  // the id null, which matches no group and gives an empty path.
  const pathOf = (id: string | null): string => {
    const group = groups.find(({ draftId }) => draftId === id)
    return group ? `${pathOf(group.parentDraftId)}${group.name}/` : ''
  }
  // The path and label become the object key, so two hosts with equal ones would merge into one
  // entry. Expectations need distinct names.
  const entries = hosts.map(({ draftId, parentDraftId, label, address, config, notes, ...host }) => {
    // Here `via` lists the labels of the jump hosts from the outermost to the nearest, and `key`
    // shows the content of the key file instead of its id.
    const more = {
      notes,
      tags: host.tagNames.join(),
      via: host.chainDraftIds.map((id) => hosts.find((hop) => hop.draftId === id)?.label).join(),
      key: keysToParse.find((key) => key.draftId === host.keyDraftId)?.content,
      rules: rules.flatMap((rule) => (rule.hostDraftId === draftId ? rule.label : [])).join(),
    }
    // Empty strings, undefined and null are left out, so a test lists only what a host really has.
    const present = Object.fromEntries(Object.entries(more).filter(([, value]) => value))
    return [pathOf(parentDraftId) + label, { address, ...config, ...present }]
  })
  const messages = warnings.map(({ line, message }) => (line ? `${line}: ${message}` : message))
  return { hosts: Object.fromEntries(entries), warnings: messages, skipped: stats.skipped }
}

// Covers quoted cells with commas, quotes and a line break. An invalid port costs only the port:
// "odd" is still imported, and only the row without a label or an address counts as skipped.
test('CSV', async () => {
  expect(outline(await parse('csv'))).toEqual({
    hosts: {
      'Prod/Web/a, "b"': { address: '10.0.0.1', sshPort: 2222, username: 'ann', password: '=secret', tags: 'x,y' },
      'two\nlines': { address: 'old.example', telnetPort: 23 },
      odd: { address: 'odd.example' },
    },
    warnings: [
      '6: A row needs a label and an address; skipped',
      '7: Unknown protocol “rdp” for host “odd” (ignored)',
      '7: Invalid port “abc” for host “odd”; defaulting to 22',
    ],
    skipped: 1,
  })
  // A login and a port inside the address are split off, while the colons of a bare IPv6 address
  // are not taken for a port.
  const written = await parse('csv', 'name,ip\na,ann@10.0.0.1:2222\nb,fe80::1')
  expect(outline(written).hosts).toEqual({
    a: { address: '10.0.0.1', sshPort: 2222, username: 'ann' },
    b: { address: 'fe80::1' },
  })
  // The mapping finds headings regardless of case and outer spaces, and it wins over the column
  // that is called "address" itself.
  const mapped = await parse('csv', 'Name,Server,address\nA ,right,wrong', {
    mapping: { ' name': 'Label', server: 'address' },
  })
  expect(mapped.hosts).toMatchObject([{ label: 'A', address: 'right' }])
})

test('of the jump hosts with the same address, each CSV row means the one of its own customer', async () => {
  const rows = ['north', 'south'].flatMap((customer) => [
    `gw-${customer},192.168.1.1,${customer},`,
    `db-${customer},10.0.0.1,${customer}/servers,192.168.1.1`,
  ])
  const { hosts } = outline(await parse('csv', ['label,address,group,jump', ...rows].join('\n')))
  expect(hosts).toMatchObject({
    'north/servers/db-north': { via: 'gw-north' },
    'south/servers/db-south': { via: 'gw-south' },
  })
})

// The same host written with three separators and three kinds of line ends. The label contains
// both a semicolon and a comma, so a wrong guess of the separator would split it.
test.each([
  ['semicolons', 'label;address;tags\n"a;b, c";w1;"x;y"'],
  ['tabs, as in copied cells', 'label\taddress\ttags\r\na;b, c\tw1\tx;y'],
  ['line ends of an old Mac', 'label,address,tags\r"a;b, c",w1,x;y\r'],
])('CSV with %s', async (_, content) => {
  const { hosts } = await parse('csv', content)
  expect(hosts).toMatchObject([{ label: 'a;b, c', address: 'w1', tagNames: ['x', 'y'] }])
})

// The last row has an empty "IP-Adresse" and a filled "Server", so the address must come from the
// column that has a value.
test.each([
  ['Name;Hostname;Username;Port;Group', 'a;a.example;ann;2222;Prod'],
  ['Host,IP,User,SSH Port,Folder', 'a,a.example,ann,2222,Prod'],
  ['Name\tIP-Adresse\tServer\tBenutzer\tPort\tGruppe', 'a\t\ta.example\tann\t2222\tProd'],
])('CSV with the headings that others use: %s', async (header, row) => {
  const { hosts } = outline(await parse('csv', `${header}\n${row}`))
  expect(hosts).toEqual({ 'Prod/a': { address: 'a.example', username: 'ann', sshPort: 2222 } })
})

// The expectation is a partial match, so it doesn't state whether "b" becomes a host. The brackets
// around "::1" are removed, and telnet without a port gets 23.
test('CSV: what is not taken over is named, and a telnet host stays one without a port', async () => {
  const draft = await parse('csv', 'label,address,protocol,Notes,Rack,vault\na,[::1],telnet,x,,\nb,COM1,serial,,,')
  expect(outline(draft)).toMatchObject({
    hosts: { a: { address: '::1', telnetPort: 23, notes: 'x' } },
    warnings: ['Columns that are not imported: rack', '3: Unknown protocol “serial” for host “b” (ignored)'],
  })
})

// Entries without an address are skipped, and there are two of them. A key that can't be read, or
// a port above 65535, only costs the host that setting.
test('JSON', async () => {
  expect(outline(await parse('json'))).toEqual({
    hosts: {
      'Prod/a/b/w1': { address: 'w1', sshPort: 2222, username: 'ann', password: 'secret', tags: 'x,y,z' },
      'Prod/Two': { address: 'w2', key: 'KEY', notes: 'old' },
      'Prod/w3': { address: 'w3' },
    },
    warnings: [
      'Skipped a JSON entry without an address',
      'Key file “gone” for “w3” could not be read. Put it next to the imported file, then preview again.',
      'Invalid port “70000” for host “w3”; defaulting to 22',
      'Skipped a JSON entry without an address',
    ],
    skipped: 2,
  })
})

test('known_hosts', async () => {
  const { knownHosts, warnings } = await parse('known_hosts')
  // Compares the values without their names, so the order of the properties matters here.
  expect(knownHosts.map((entry) => Object.values(entry))).toEqual([
    ['[gw]:2222', 2222, 'ssh-ed25519', 'AAAA', 'none', 'laptop key'],
    ['*.corp', 22, 'ssh-rsa', 'BBBB', 'cert-authority'],
  ])
  // Each malformed line is reported on its own, with its number in the file.
  expect(warnings).toMatchObject([4, 5, 6].map((line) => ({ line, message: 'Malformed known_hosts line' })))
})

// A session of an unsupported type stays a host and keeps its port, as "desk" does with 3389. Only
// entries whose format can't be read count as skipped.
test('MobaXterm', async () => {
  expect(outline(await parse('mobaxterm'))).toEqual({
    hosts: {
      gate: { address: 'Bastion', sshPort: 22, username: 'OPS', rules: 'web' },
      plain: { address: '10.0.0.8', sshPort: 22 },
      'Prod/Web/db': { address: '10.0.0.7', sshPort: 2222, username: 'admin', via: 'gate,b2', key: 'KEY' },
      'Prod/Web/desk': { address: 'win', sshPort: 3389, username: 'bob' },
      b2: { address: 'b2', sshPort: 2201 },
      other: { address: 'other', sshPort: 22, rules: 'SOCKS 127.0.0.1:1080' },
    },
    warnings: [
      'Session “desk” uses #91, not SSH; imported using SSH defaults',
      '“bad” has an unknown format; skipped',
      '“SSHTunnel3” has an unknown format; skipped',
    ],
    skipped: 2,
  })
})

// "bastion" is no session of its own but is created because "My Server" names it as its jump host.
// "proxied" has no host name, so its name serves as the address. The forward from port 99999 is
// out of range and is dropped without affecting the others.
test('PuTTY', async () => {
  const rules = '127.0.0.1:8080 → intranet:80,::1:9000 ← localhost:3000,SOCKS 127.0.0.1:1080'
  expect(outline(await parse('putty_reg'))).toEqual({
    hosts: {
      'My Server': { address: 'db1', username: 'admin', sshPort: 2222, via: 'bastion', key: 'KEY', rules },
      proxied: {
        address: 'proxied',
        proxy: { type: 'socks5', host: 'socks.example', port: 1080, password: 'secret\\' },
      },
      bastion: { address: 'bastion', sshPort: 22 },
    },
    warnings: [
      'PortForwardings “L99999=a:1” is not supported; ignored',
      'Invalid sshPort for “proxied” (ignored)',
      'Session “line” is a serial line, not a host; skipped',
    ],
    skipped: 1,
  })

  // "H" is not a session name, so the jump host must be found by its address "h", regardless of
  // case. Neither has a port, and both count as 22. If the match failed, a third host would
  // appear.
  const section = '[HKEY_CURRENT_USER\\Software\\SimonTatham\\PuTTY\\Sessions\\old]\n"HostName"="h"'
  const behind = section.replace('old', 'new').replace('"h"', '"x"\n"ProxyMethod"=dword:00000006\n"ProxyHost"="H"')
  expect(outline(await parse('putty_reg', `${section}\n${behind}`)).hosts).toEqual({
    old: { address: 'h' },
    new: { address: 'x', via: 'old' },
  })
  // The quotes around "euro" are escaped as in the registry, so the value must be read up to its
  // last quote. `X11Forward` is 0 and therefore must not be named in the warning.
  const settings =
    '"LineCodePage"="ISO-8859-15:1999 (Latin-9, \\"euro\\")"\n"AgentFwd"=dword:00000001\n"RemoteCommand"="top"'
  expect(outline(await parse('putty_reg', `${section}\n${settings}\n"X11Forward"=dword:00000000`))).toMatchObject({
    hosts: { old: { address: 'h', charset: 'ISO-8859-15', agentForwarding: 'auth-key' } },
    warnings: ['Settings that are not imported: RemoteCommand'],
  })
})

// In the export, "web" goes through "inner", which itself goes through "outer", so the chain
// starts with the outermost host.
test('SecureCRT, as an export and as session files', async () => {
  expect(outline(await parse('securecrt'))).toEqual({
    hosts: {
      'R&D/web': { address: 'w1', sshPort: 2222, notes: 'one\ntwo', via: 'outer,inner', key: 'KEY' },
      inner: { address: 'i', via: 'outer' },
      outer: { address: 'o', username: 'ann' },
    },
    warnings: [
      'Session “web” has a saved password; it is encrypted by SecureCRT and was not imported',
      'Session “Default” has no host; skipped',
    ],
    skipped: 1,
  })
  // The ports are 1, 2222 (hex 8ae) and 2. The one of the session's own protocol has to win over
  // the first and the last. The second line of the description looks like a host name but must
  // stay text, and the empty password must cause no warning.
  const web = `S:"Hostname"=w\nS:"Password V2"=\nD:"[SSH1] Port"=00000001\nS:"Protocol Name"=SSH2\nD:"[SSH2] Port"=000008ae
D:"Firewall Port"=00000002\nZ:"Description"=00000002\n one\n S:"Hostname"=no\nS:"Firewall Name"=Session:loop`
  // Refers back to "web", so each session is the jump host of the other. The chains must end
  // instead of going round.
  const loop = 'S:"Hostname"=l\nS:"Firewall Name"=Session:Prod\\web'
  // Checks which files count: the extension may be in upper case, the .bak file is ignored, and
  // "Default" is left out without being counted as skipped.
  const files = { 'Sessions/Prod/web.INI': web, 'loop.ini': loop, 'Default.ini': loop, 'a.ini.bak': loop }
  expect(outline(await parse('securecrt', '', { files }))).toEqual({
    hosts: {
      'Prod/web': { address: 'w', sshPort: 2222, notes: 'one\nS:"Hostname"=no', via: 'loop' },
      loop: { address: 'l', via: 'web' },
    },
    warnings: [],
    skipped: 0,
  })
})

// Settings for all hosts go to the group and are not repeated at each host. "ops@web" becomes a
// host of its own next to "web", since its login and port differ, but it shares the other
// settings.
test('ssh_config', async () => {
  const draft = await parse('ssh_config')
  const web = { address: '10.0.0.5', env: { A: 'b c' }, key: 'KEY' }
  expect(draft.groups).toMatchObject([{ draftId: 'd1', config: { username: 'admin', keepaliveIntervalSec: 30 } }])
  expect(outline(draft)).toEqual({
    hosts: {
      'Imported/web': { ...web, sshPort: 2222, rules: '127.0.0.1:8080 → localhost:80' },
      'Imported/db': { address: 'db', agentForwarding: 'auth-key', via: 'web,ops@web' },
      'Imported/ops@web': { ...web, sshPort: 2200, username: 'ops' },
    },
    warnings: [
      '2: Include “gone” matched no files',
      expect.stringMatching(/^3: Host pattern “\*.prod” contains wildcards/),
      expect.stringMatching(/^7: LocalForward “8080 localhost:80” is added only to hosts that its block names/),
      '8: RemoteForward “0 localhost:22” is not supported; ignored',
      '9: SetEnv “LC_*” is not supported; ignored',
      '14: 1 Match block is not supported and ignored; hosts may be missing settings from it',
      '17: SendEnv is ignored (not imported)',
      "10: IdentityFile “~/it's gone” for host “db” could not be read",
    ],
    skipped: 1,
  })
  // The warnings are passed twice to show that a file is named only once, and without its folder.
  expect(missingKeyFiles([...draft.warnings, ...draft.warnings])).toEqual(["it's gone"])
})

// The tokens are expanded: `%n` is the name "own", `%h` the host name "h" and `%d` the home
// directory. The key for all hosts applies only to "other", because "none" turns keys off for the
// last host.
test('ssh_config: a host without a key of its own has the one for all hosts, and unused settings are named', async () => {
  const paths: string[] = []
  const content = `IdentityFile %d/.ssh/all
Host own
  HostName h
  IdentityFile ~/%n-%h
  Compression yes
Host other
  compression no
  Ciphers x
Host none
  IdentityFile none`
  // The comma expression records the path and then returns "KEY", so every file can be read and
  // `paths` shows which ones were asked for.
  const draft = await parseImport('ssh_config', { content }, async (path) => (paths.push(path), 'KEY'))
  // Paths of public keys are left out, as the test is only about which private keys are read.
  const keyPaths = paths.filter((path) => !path.endsWith('.pub'))
  expect(keyPaths).toEqual(['~/own-h', '~/.ssh/all'])
  expect(draft.hosts.map(({ keyDraftId }) => keyDraftId !== undefined)).toEqual([true, true, false])
  expect(draft.warnings).toMatchObject([{ message: 'Settings that are not imported: Compression, Ciphers' }])
})

// In turn: a loop ends before it returns to "a"; `%r` is the user of the host, where the earlier
// "al" wins over "me"; only the first jump host's own jump is followed, so "e" doesn't appear; and
// of nine jump hosts eight are kept.
test.each([
  ['Host a\nProxyJump b\nHost b\nProxyJump a', 'b'],
  ['Host a\nProxyJump %r@b\nUser al\nHost *\nUser me', 'al@b'],
  ['Host a\nProxyJump b,c\nHost b\nProxyJump d\nHost c\nProxyJump e', 'd,b,c'],
  ['Host a\nProxyJump 1.x,2.x,3.x,4.x,5.x,6.x,7.x,8.x,9.x', '1.x,2.x,3.x,4.x,5.x,6.x,7.x,8.x'],
])('the jump hosts of %j are %s', async (content, via) => {
  expect(outline(await parse('ssh_config', content)).hosts['Imported/a'].via).toBe(via)
})

// The commands fall into three groups: those that can be turned into a jump host or a proxy, those
// that connect directly, and those that do something else. The last group must end as "lost", so
// that the host isn't shown as reachable directly. Without a port, the proxy of nc gets 1080.
test.each<[command: string, via: string, proxy?: object]>([
  ['ssh -q -W %h:%p ann@gate 2>/dev/null', 'ann@gate'],
  ['exec /usr/bin/ssh -p 2222 gate nc -w 5 %h %p', 'gate'],
  ['nc -X connect -x proxy.example:8080 %h %p', '', { type: 'http', host: 'proxy.example', port: 8080 }],
  ['nc -x [::1] %h %p', '', { type: 'socks5', host: '::1', port: 1080 }],
  ['nc %h %p', ''],
  ['none', ''],
  ...[
    'ssh gate',
    'ssh -o ProxyCommand=x -W %h:%p gate',
    'ssh -W other:22 gate',
    'ssh -W %h:%p gate; id',
    'nc -x proxy other 22',
    'cloudflared access ssh --hostname %h',
  ].map((command): [string, string] => [command, 'lost']),
])('a host behind the ProxyCommand %j is reached through it, or not at all', async (command, via, proxy) => {
  // `ProxyJump no` comes after the command and so must have no effect. If it had, a jump host
  // called "no" would appear. "gate" exists as a host so that the commands can find it.
  const { hosts, warnings } = await parse('ssh_config', `Host a\nProxyCommand ${command}\nProxyJump no\nHost gate`)
  const [host] = hosts
  // A lost way leaves an id in the chain that belongs to no host, which is shown here as "lost".
  const hops = host!.chainDraftIds.map((id) => hosts.find(({ draftId }) => draftId === id)?.label ?? 'lost')
  expect([hops.join(), host!.config.proxy]).toEqual([via, proxy])
  // Exactly one warning if the way is lost, and none otherwise, also for direct connections.
  expect(warnings.map(({ code }) => code)).toEqual(via === 'lost' ? ['IMPORT'] : [])
})

// In ssh_config the first value wins. "b" has its `ProxyJump` settled before the Match block, so
// the block can't change it, whereas "a" and "d" might be reached in another way if the block
// applied. "c" isn't named by any block.
test('a Match block that only ssh can check costs a host its way, unless an earlier line has settled it', async () => {
  const jump = 'Host a b\nHost b\nProxyJump none\nMatch originalhost a,b exec true\nProxyJump a\nHost c'
  const content = `${jump}\nHost d\nMatch originalhost d exec true\nHostName there`
  const { hosts, warnings } = await parse('ssh_config', content)
  expect(hosts.map(({ label, chainDraftIds }) => [label, chainDraftIds])).toEqual([
    ['a', ['lost']],
    ['b', []],
    ['c', []],
    ['d', ['lost']],
  ])
  // Keeps only the quoted Match part of each message and drops messages without one, so other
  // wording may change.
  const ways = warnings.flatMap(({ message }) => /“Match .*”/.exec(message)?.[0] ?? [])
  expect(ways).toEqual(['“Match … ProxyJump a”', '“Match … HostName there”'])
})

test('an Include of itself or with many wildcards does not run forever', async () => {
  // The file name of 99 letters nearly fits the pattern of fifty wildcards and fails only at its
  // end, which would keep a backtracking matcher busy almost endlessly. The range `[z-a]` is
  // reversed and would be an error in a regular expression.
  const parseSelf = (self: string) => parse('ssh_config', self, { path: 'self', files: { self, ['a'.repeat(99)]: '' } })
  expect(outline(await parseSelf(`Include self ${'*a'.repeat(50)}b[z-a]`)).warnings).toContain(
    '1: Include recursion exceeds depth 16; skipped',
  )
  // Three includes at each level make 3^16, about 43 million, within the allowed depth of 16. The
  // depth limit alone therefore isn't enough, and the parser has to give up on the total.
  await expect(parseSelf('Include self self self')).rejects.toThrow('too complex')
})

test.each(ImportKind.options)('%s: a file in another format causes a warning and no host', async (kind) => {
  // Either plain prose or a valid sample with a NUL character at its end. The second must be
  // refused as a whole, although all its entries could be read.
  for (const content of ['Dear reader', `${SAMPLES[kind]}\0`]) {
    const { hosts, knownHosts, warnings } = await parse(kind, content)
    expect([hosts, knownHosts, warnings.length]).toEqual([[], [], 1])
  }
  // The limit applies to bytes, not characters: four million euro signs take 3 bytes each in
  // UTF-8, so 12 million bytes, while the number of characters alone would be below 10 MiB.
  await expect(parse(kind, '€'.repeat(4e6))).rejects.toThrow('too large to import: the limit is 10 MiB')
})

// Each text breaks off or is invalid within an entry. The SecureCRT sample is cut before its first
// `<dword`, so the session is still open at the end.
test.each<[ImportKind, string, string]>([
  ['csv', 'label,address,password\na,b,"secr', 'ends inside a quoted cell'],
  ['json', '[{"host":"a","password":secret}]', 'Invalid JSON: '],
  ['securecrt', SAMPLES.securecrt.slice(0, SAMPLES.securecrt.indexOf('<dword')), 'cut off'],
])('%s: an invalid entry is skipped completely, and not quoted in the warning', async (kind, content, warning) => {
  const { hosts, warnings } = await parse(kind, content)
  expect(hosts).toEqual([])
  expect(warnings[0]?.message).toContain(warning)
  // The common start of the passwords in the CSV and JSON cases, one of which is itself cut short.
  // Checking the whole list also covers fields other than the message.
  expect(JSON.stringify(warnings)).not.toContain('secr')
})

// Two rows above the limit of 20,000 are counted as skipped, but they must not cause a warning
// each.
test('hosts above the limit are counted in a single warning', async () => {
  const { stats, warnings } = await parse('csv', `label,address\n${'a,b\n'.repeat(20_002)}`)
  expect(stats).toMatchObject({ hosts: 20_000, skipped: 2 })
  expect(warnings).toMatchObject([{ message: 'Import truncated at 20000 hosts' }])
})

// The names contain a character that reverses the text direction, an escape and a bell. These are
// removed, while the visible "[2J" behind the escape stays. The path of 50,000 groups is reduced
// to 32, and the host belongs to the deepest.
test('names bring no control characters, and a path of thousands of groups stays shallow', async () => {
  const entry = {
    name: 'a/'.repeat(50_000),
    sessions: [{ name: 'sh\u202eop\u001b[2J', host: 'x', username: 'ro\u0007ot' }],
  }
  const { hosts, groups, warnings } = await parse('json', JSON.stringify([entry]))
  expect(hosts).toMatchObject([
    { label: 'shop[2J', config: { username: 'root' }, parentDraftId: groups.at(-1)!.draftId },
  ])
  expect([groups.length, warnings.length]).toEqual([32, 1])
})

// The first half goes through an Include to a key file, so the worker needs both `glob` and
// `readFile` from its caller. The result must equal that of calling the parser directly.
test('the worker reads the same as the parser, and refuses a file whose draft would hold up the application', async () => {
  const texts = new Map([
    ['/home/ann/more', 'Host b\nIdentityFile ~/key'],
    ['~/key', 'KEY'],
  ])
  const readFile = async (path: string) => texts.get(path) ?? null
  const input = {
    content: 'Include /home/ann/m*\nHost a',
    path: '/home/ann/config',
    // Returns the same match for any pattern, so no real folder is read.
    glob: async () => ['/home/ann/more'],
  }
  const draft = await coreImport.parse('ssh_config', input, readFile)
  expect(draft.keysToParse).toMatchObject([{ content: 'KEY' }])
  expect(draft).toEqual(await parseImport('ssh_config', input, readFile))

  // A short text with a large result: 2,100 hosts with 1,000 variables each make 2.1 million
  // entries. A limit on the size of the file wouldn't notice this, so the draft itself must be
  // refused.
  const many = (count: number, text: string) => Array.from({ length: count }, (_, i) => text.replace('#', String(i)))
  const content = `Host ${many(2100, 'h#').join(' ')}\nSetEnv ${many(1000, 'A#=b').join(' ')}`
  await expect(coreImport.parse('ssh_config', { content }, readFile)).rejects.toMatchObject({ code: 'VALIDATION' })
})
