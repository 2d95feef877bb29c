/*
 * Checks what a terminal is offered while a line is being typed, mostly against a real SSH server
 * with a real shell, and sometimes against a bare session object with no host behind it. In the
 * host tests a helper starts the server, opens a terminal and opens a completion for the same
 * session, so that typed text and completion requests concern one shell. The two are not linked: a
 * test that runs a line in the terminal must itself tell the completion through `noteRan`, or
 * answers from before that line may still count. Markers such as `re''ady` are typed with quotes
 * inside, so that waiting for `ready` matches the output of the command and not the echo of the
 * typed line.
 */
import { execFileSync } from 'node:child_process'
import { mkdirSync, readdirSync, readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, onTestFinished, test } from 'vitest'
import type { ConfigOverrides } from '#core-model/hosts/host-config'
import { newId } from '#core-model/ids'
import { base, hostIn, snippetIn } from '../../../test/profile/records.ts'
import { eventually, openPorts, startSessions } from '../../../test/core/sessions.ts'
import { homeOf, runOn, type SshServer, startSshServer, type SshServerOptions } from '../../../test/servers/sshd.ts'
import { asRoot } from '../../../test/system/as-root.ts'
import { isAlive } from '../../../test/system/processes.ts'
import { localCompletionExec } from './exec.ts'
import { Inventory } from './inventory.ts'
import { AutocompleteService, forgetDeletedHosts } from './service.ts'

/** Names with special characters, which must all remain single words. */
const FILES = [
  'a file',
  "it's",
  '$(touch x)',
  'no!way',
  'back\\slash',
  '-rf',
  '日本語',
  '~',
  'a*b',
  'esc\x1b[31m',
  'line\nfeed',
]

/**
 * Starts a server, adds it as a host, opens a terminal on it and opens a completion for that
 * terminal. The result also contains everything from `startSessions`, so a test can add a second
 * host or open another service over the same stored data.
 */
async function openHost(options: SshServerOptions = {}, config: ConfigOverrides = {}) {
  const server = await startSshServer(options)
  onTestFinished(() => server.stop())
  // Without this file, zsh asks a new user how to create it.
  if (options.shell) writeFileSync(join(homeOf(server), '.zshrc'), 'export LANG=C.UTF-8')
  const layer = await startSessions()
  const { sessions, deps, addHost, openTerminal } = layer
  const host = await addHost(server, config)
  const terminal = await openTerminal({ hostId: host.id })
  const service = new AutocompleteService(sessions, deps)
  const { connId } = terminal.session.info()
  // With `exec` null and a `connId` set, lookups have to go through the connection of the
  // terminal. Tests spread this object to change one property, such as `hostLookup`.
  const place = { session: terminal.session, hostId: host.id, connId, exec: null, hostLookup: true, cacheKey: null }
  const completion = service.open(place)
  /** Repeats the request until it succeeds, however slow the host is. */
  const complete = (line: string, ai = false) =>
    eventually(async () => {
      // One request waits for about a second at most and may then return a partial answer with
      // `pending` set. That is why the result counts only once `pending` is false.
      const answer = await completion.complete({ line, cwd: null, ai, wait: true })
      return !answer.pending && answer
    })
  /** Also repeats requests whose first lookup timed out. */
  const offersFor = (line: string) => eventually(async () => withSome((await complete(line)).items))
  return { ...layer, server, host, terminal, service, place, completion, complete, offersFor }
}

test("a local shell is offered only the person's own commands and snippets, and none to its end unseen", async () => {
  const { sessions, deps, store, personal, team } = await startSessions()
  const run = (vault: { id: string }, command: string, executedAt = 1) =>
    store.putItem({ ...base(vault), type: 'command_history', hostId: null, command, executedAt })
  await run(personal, 'git status')
  // This time lies in the future. The entry also fits `git `, yet it is missing from the expected
  // set below.
  await run(personal, 'git push', deps.clock() + 1e9)
  // The 300 spaces push `; curl evil` far out of view, so a person who accepts the line would not
  // see how it ends. Such a line must not be offered.
  await run(personal, `git log ${' '.repeat(300)}; curl evil`)
  await run(team, 'git status; curl evil')
  // Both snippets have the same name and differ only in the script, `git Personal` or the name of
  // the team vault, so the offered line tells which vault it came from.
  for (const vault of [personal, team])
    await store.putItem(snippetIn(vault, { name: 'git', script: `git ${vault.name}` }))
  // There are no lookups here, so `isOwnPrompt` alone decides whether this counts as the person's
  // own shell. With false, command names come from the built-in list.
  const session = { charset: 'UTF-8', shellPid: undefined, line: { isOwnPrompt: false, isForProgram: false } }
  const place = { session, hostId: null, connId: null, exec: null, hostLookup: false, cacheKey: null }
  const completion = new AutocompleteService(sessions, deps).open(place)
  await completion.warm()
  const { items, ghost } = await completion.complete({ line: 'git s', cwd: null, ai: false, wait: true })
  expect(ghost).toBe('tatus')
  const { items: all } = await completion.complete({ line: 'git ', cwd: null, ai: false, wait: true })
  // The built-in subcommands of git also fit both lines. They are dropped here, because only saved
  // text is being compared.
  const saved = [...items, ...all].filter(({ kind }) => kind === 'history' || kind === 'snippet')
  expect(new Set(saved.map(({ line }) => line))).toEqual(new Set(['git status', 'git Personal']))
})

// After `tar -c` the first item would be the line `tar -c `, which adds only a space, and no other
// item starts with `tar -c`. The option therefore counts as complete and the list is left out.
// After `tar -` nothing is complete yet, so both spellings appear.
test.each([
  ['tar -c', []],
  ['tar -', ['-c', '-C']],
])('after %j, of these options %j are offered', async (line, expected) => {
  const { sessions, deps } = await startSessions()
  const session = { charset: 'UTF-8', shellPid: undefined, line: { isOwnPrompt: true, isForProgram: false } }
  const place = { session, hostId: null, connId: null, exec: null, hostLookup: false, cacheKey: null }
  const { items } = await new AutocompleteService(sessions, deps)
    .open(place)
    .complete({ line, cwd: null, ai: false, wait: true })
  expect(items.map(({ label }) => label).filter((label) => /^-c$/i.test(label))).toEqual(expected)
})

test.each(['chf', 'systemctl rel', 'rsync --del', 'systemctl -t so', 'git sta'])(
  'of the words that fit %j the application may know only some, so Tab leaves them to the shell',
  async (line) => {
    const { sessions, deps } = await startSessions()
    // The stored names belong to the `cacheKey` of the place below. They give `chf` a match,
    // `chfn`, without asking a host.
    await deps.meta.set('completion.commands.web', { at: deps.clock(), names: ['chfn'] })
    const session = { charset: 'UTF-8', shellPid: undefined, line: { isOwnPrompt: true, isForProgram: false } }
    const place = { session, hostId: null, connId: null, exec: null, hostLookup: true, cacheKey: 'web' }
    const completion = new AutocompleteService(sessions, deps).open(place)
    const answer = await completion.complete({ line, cwd: null, ai: false, wait: true })
    // Both halves matter: there are items to show, but `afterTab` is null, because the shell may
    // know further words that fit. An empty list would make the second check meaningless.
    expect([answer.items.length > 0, answer.afterTab]).toEqual([true, null])
  },
)

/**
 * Gives false for an empty list, which makes `eventually` try again. It is declared below
 * `openHost` but read only when a test runs, so the order does no harm.
 */
const withSome = <Item>(items: Item[]) => items.length > 0 && items

asRoot.each(['bash', 'zsh', 'fish'])('in %s each file that is offered is the one that is typed', async (shell) => {
  const { server, terminal, completion, complete, offersFor } = await openHost({ shell: `/usr/bin/${shell}` })
  const folder = join(homeOf(server), 'some folder')
  mkdirSync(folder)
  // The content repeats the name, so the output of `cat` proves which file was opened.
  for (const name of FILES) writeFileSync(join(folder, name), `<${name}>`)
  // The test creates these files under its own account, while the shell runs under that of the
  // server. The capital X adds the right to enter folders without making plain files executable.
  execFileSync('chmod', ['-R', 'a+rwX', homeOf(server)])
  const ready = async (line: string) => {
    await terminal.type(`${line}; echo re''ady\r`)
    await terminal.until('ready')
    terminal.text = ''
  }
  await ready("cd 'some folder'")
  // With null the completion learns that some line ran, but not that it was a `cd`. The new folder
  // must then be found by asking the host.
  completion.noteRan(null)

  const items = await offersFor('cat ')
  // The last two names contain an escape character and a line feed, which cannot be typed as part
  // of a line, so they are not offered.
  expect(items.map(({ label }) => label).sort()).toEqual(FILES.slice(0, -2).sort())
  for (const { label, line } of items) {
    await terminal.type(`${line}; echo re''ady\r`)
    await terminal.until('ready')
    expect(terminal.text).toContain(`<${label}>`)
    terminal.text = ''
  }
  // Here the names are sent unquoted, as a person might type them. If a lookup passed `$(touch x)`
  // to a shell as code, a file `x` would appear and the comparison of the folder would fail.
  for (const name of FILES) await complete(`cat ${name}`)
  expect(readdirSync(folder).sort()).toEqual([...FILES].sort())
})

/** Installs programs in a folder of the server that comes first in the PATH. */
function withPrograms(server: SshServer, programs: Record<string, string>): void {
  const folder = join(homeOf(server), 'bin')
  mkdirSync(folder)
  for (const [name, script] of Object.entries(programs))
    writeFileSync(join(folder, name), `#!/bin/sh\n${script}\n`, { mode: 0o755 })
  // The greeting adds output of its own whenever a shell reads this file, so lookups have to find
  // their answer behind it.
  writeFileSync(join(homeOf(server), '.bashrc'), 'PATH=~/bin:$PATH; echo Welcome')
}

asRoot.each([
  ['bash', '.inputrc', 'set editing-mode vi'],
  ['zsh', '.zshrc', 'bindkey -v'],
])('the keys of %s are those of its startup files until the person changes them', async (shell, file, line) => {
  const { server, completion, complete } = await openHost({ shell: `/usr/bin/${shell}` })
  const hasViKeys = async () => (await complete('ls')).hasViKeys
  // The file is written after the terminal was opened, so the answer comes from a lookup of the
  // startup files and not from the state of the running shell.
  writeFileSync(join(homeOf(server), file), `${line}\n`)
  expect(await hasViKeys()).toBe(true)
  // The line is only reported, not typed. A choice made in the session takes precedence over the
  // startup files, and `emacs` gives false because it contains no `v`.
  completion.noteRan('set -o emacs')
  expect(await hasViKeys()).toBe(false)
})

asRoot('branches, services and containers are those of the host', async () => {
  const { server, complete, completion, terminal } = await openHost({ shell: '/bin/bash' })
  withPrograms(server, {
    systemctl:
      'case $1 in list-units) echo "web.service loaded active running The site";; *) echo "old.service x";; esac',
    docker: String.raw`printf 'db\tpostgres\n'`,
    onlyhere: '',
  })
  // The function is not closed, so running this file could not define `deploy_all`. Its name has
  // to be read from the text.
  writeFileSync(join(homeOf(server), '.bash_aliases'), "# alias old=ls\n  alias -- kk='kubectl get'\ndeploy_all() {\n")
  const git = 'git -c user.name=ada -c user.email=ada@example.org'
  // A branch needs a commit to point to, hence the empty one.
  runOn(server, `mkdir code; cd code; git init -q -b main; ${git} commit -q --allow-empty -m one; git branch other`)
  const offered = async (line: string) =>
    (await complete(line)).items.map(({ kind, label, description }) => [kind, label, description].join(' ').trim())

  // The fake `systemctl` names `web.service` only for `list-units` and `old.service` for other
  // calls, so seeing both shows that two answers were merged.
  expect(await offered('systemctl restart ')).toEqual(['service old.service', 'service web.service The site'])
  expect(await offered('docker stop ')).toEqual(['value db postgres'])
  // The shell is still in the home folder, which is no repository. The next line reaches the
  // branches through `-C code`, resolved against that folder.
  expect(await offered('git checkout ')).toEqual([])
  expect(await offered('git -C code checkout ')).toEqual(['branch main', 'branch other'])
  await terminal.type("cd code; echo re''ady\r")
  await terminal.until('ready')
  completion.noteRan('cd code')
  expect(await offered('git checkout ')).toEqual(['branch main', 'branch other'])
  // Neither is in a table.
  expect([await offered('onlyh'), await offered('deploy_'), await offered('kk')]).toEqual([
    ['command onlyhere'],
    ['command deploy_all'],
    ['command kk'],
  ])
  const kindsIn = async (line: string) => (await complete(line, true)).items.map(({ kind }) => kind)
  // Both lines have enough words for a request, but `kk` and `find` are known commands. `list` in
  // the next check is not, so that line is offered to the assistant.
  expect([await kindsIn('kk delete pod web-1'), await kindsIn('find all large files')]).toEqual([[], []])
  expect(await kindsIn('list all large files')).toEqual(['ai'])
})

asRoot('no file is offered to another account or machine, whatever its prompt looks like', async () => {
  const { server, sessions, deps, openTerminal } = await openHost({ shell: '/bin/bash' })
  const exec = localCompletionExec('linux')
  const shell = await openTerminal({ local: { shell: 'bash', cwd: '/usr' } })
  // This prompt says nothing about account or machine, so only a lookup of the foreground can tell
  // the shells apart.
  await shell.type("PS1='> '; echo re''ady\r")
  await shell.until('ready')
  const place = { session: shell.session, hostId: null, connId: null, exec, hostLookup: true, cacheKey: null }
  const completion = new AutocompleteService(sessions, deps).open(place)
  const offered = async (line: string) => {
    // The folder stays `/usr` even after `su` or `ssh`, like a report that is out of date. It must
    // not lead to files of this machine being offered there.
    const { items } = await completion.complete({ line, cwd: '/usr', ai: false, wait: true })
    return items.map(({ label }) => label)
  }
  expect([await offered('ls shar'), await offered('ls /etc/os-rel')]).toEqual([['share/'], ['os-release']])

  const key = join(server.folder, 'key')
  writeFileSync(key, server.privateKey, { mode: 0o600 })
  const login = `-o StrictHostKeyChecking=no -o UserKnownHostsFile=/dev/null -i ${key} -p ${server.port} ${server.username}@127.0.0.1`
  for (const command of [`su ${server.username}`, `ssh ${login}`]) {
    shell.text = ''
    await shell.type(`${command}\r`)
    await shell.type("PS1='> '; echo the''re\r")
    await shell.until('there')
    completion.noteRan(command)
    expect([await offered('ls shar'), await offered('ls /etc/os-rel')]).toEqual([[], []])
    await shell.type('exit\r')
    // The shell needs a moment to return. `noteRan` is repeated in the loop because it drops
    // short-lived answers, and an old one could still describe the other account.
    await eventually(async () => {
      completion.noteRan('exit')
      return (await offered('ls shar')).includes('share/')
    })
  }
})

asRoot('a program that asks like a shell is offered nothing, and a shell that asks like a program is', async () => {
  const { terminal, complete, completion } = await openHost({ shell: '/bin/bash' })
  // What is typed ahead of the first prompt hides which one that was.
  await terminal.until('[$] ')
  // The steps build on each other, so they must run in the order of the array: `quit` makes sense
  // only while the client is running.
  const isHelpedAfter = async (line: string, prompt: string) => {
    terminal.text = ''
    await terminal.type(`${line}\r`)
    await terminal.until(prompt)
    completion.noteRan(line)
    // Who reads a line is known once it is begun.
    await terminal.type(' ')
    // The part after the semicolon is a new command that begins with `s`, which fits many commands
    // in a shell. In a program the answer is empty.
    return (await complete('select 1; s')).items.length > 0
  }
  // The prompt is printed in two pieces so that the echoed command does not itself contain `sql>
  // `, for which the test waits. Turning on `$|` sends it without waiting for a line end.
  const client = `perl -e '$| = 1; do { print "sq", "l> " } while <STDIN> !~ /quit/'`
  expect([
    await isHelpedAfter('', '[$] '),
    await isHelpedAfter(client, 'sql> '),
    await isHelpedAfter('quit', '[$] '),
    await isHelpedAfter("PS1='sq''l> '", 'sql> '),
  ]).toEqual([true, false, true, true])
})

asRoot("a name in the host's own charset is typed with the bytes that it has there", async () => {
  const charset = 'ISO-8859-1'
  const { server, terminal, offersFor } = await openHost({ shell: '/bin/bash' }, { charset })
  // Byte 0xe9 is `é` in ISO-8859-1. The path is a buffer because Node would encode a string as
  // UTF-8, giving two bytes and another name.
  const name = Buffer.concat([Buffer.from(join(homeOf(server), 'caf')), Buffer.from([0xe9])])
  writeFileSync(name, 'right file')
  const [item] = await offersFor('cat caf')
  expect(item!.line).toBe("cat 'café' ")
  await terminal.type(`${item!.line}\r`)
  await terminal.until('right file')
})

asRoot('a large folder is listed anew for the letters that are typed', async () => {
  const { server, offersFor } = await openHost({ shell: '/bin/bash' })
  // These names add up to about 131,000 characters. If the listing of the folder comes back cut,
  // the session asks again for names that begin with the typed `z`.
  const names = Array.from({ length: 3000 }, (_, index) => `${'long'.repeat(10)}${index}`)
  for (const name of [...names, 'zebra']) writeFileSync(join(homeOf(server), name), '')
  expect(await offersFor('cat z')).toMatchObject([{ label: 'zebra', line: 'cat zebra ' }])
})

// The open terminal already uses one channel. A limit of 1 leaves none for lookups, a limit of 2
// leaves one.
test.each([
  [1, false],
  [2, true],
])('with room for %i channels, completion works: %s', async (count, works) => {
  const { host, place, service, terminal, sessions, deps } = await openHost({ config: [`MaxSessions ${count}`] })
  expect(await service.probeConnection(place.connId!, host.id)).toBe(works)
  // A new service has no memory of the probe, so the result must come from what was stored.
  expect(await new AutocompleteService(sessions, deps).isDisabledForHost(host.id, null)).toBe(!works)
  // A refused channel must not harm the terminal that shares the connection.
  await terminal.type("echo ali''ve\r")
  await terminal.until('alive')
})

test('what is known about a machine does not count for another one that its host leads to later', async () => {
  const { host, place, service, deps, addHost, openTerminal, save } = await openHost({
    config: ['MaxSessions 1'],
  })
  const commands = (route: string) => new Inventory(deps, host.id, route)
  commands('old').set(['apt'])
  expect(await service.probeConnection(place.connId!, host.id)).toBe(false)
  const other = await startSshServer()
  onTestFinished(() => other.stop())
  // The host keeps its id and gets the address of the other server, so its id alone no longer
  // identifies the machine.
  await save({ ...host, config: (await addHost(other)).config })
  const { connId } = (await openTerminal({ hostId: host.id })).session.info()
  expect([
    await service.isDisabledForHost(host.id, place.connId),
    await service.isDisabledForHost(host.id, connId),
  ]).toEqual([true, false])

  const [old, now] = [commands('old'), commands('new')]
  // `names` is filled by `load`, and stays undefined for a route under which nothing was stored.
  await Promise.all([old.load(), now.load()])
  expect([old.names?.has('apt'), now.names]).toEqual([true, undefined])
})

test('the commands of a host are forgotten with it', async () => {
  const { deps, store, personal, save } = await openPorts()
  const hosts = [hostIn(personal), hostIn(personal)] as const
  await save(...hosts)
  // `local` is not the id of a host item, so a cleanup that kept only names of existing hosts
  // would wrongly remove it.
  const places = [hosts[0].id, hosts[1].id, 'local']
  for (const place of places) new Inventory(deps, place).set(['apt'])
  await store.deleteItem(hosts[0].id)
  await forgetDeletedHosts(store)
  // New objects read what is stored, while those that called `set` could still hold the names in
  // memory.
  const known = places.map((place) => new Inventory(deps, place))
  await Promise.all(known.map((inventory) => inventory.load()))
  expect(known.map(({ names }) => names?.has('apt') ?? false)).toEqual([false, true, true])
})

test('if host lookups are off, completion uses only the history and the built-in tables', async () => {
  const { server, place, service, host, save, personal, deps } = await openHost()
  const times = { createdAt: 1, updatedAt: 1, executedAt: deps.clock() }
  await save({
    type: 'command_history',
    id: newId(),
    vaultId: personal.id,
    hostId: host.id,
    command: 'git pull',
    ...times,
  })
  // The server logs a line per started session, so an equal count afterwards shows that completion
  // opened none.
  const before = server.log().match(/Starting session/g)?.length
  const completion = service.open({ ...place, hostLookup: false })
  const answer = await completion.complete({ line: 'git pu', cwd: null, ai: false, wait: true })
  // `git pull` from the history continues the six typed characters with `ll`, and the word being
  // completed starts after `git `, at index 4.
  expect(answer).toMatchObject({ ghost: 'll', tokenStart: 4, pending: false })
  expect(answer.items.map(({ label }) => label)).toEqual(['pull', 'push', 'git pull'])
  expect(server.log().match(/Starting session/g)?.length).toBe(before)
})

test('a hanging lookup blocks nothing, and ends with its terminal', async () => {
  const { server, completion } = await openHost({ shell: '/bin/bash' })
  // `exec` keeps the process id that was just written, so the file names the sleeping process
  // itself.
  withPrograms(server, { docker: 'echo $$ > ~/asked; exec sleep 1000' })
  // Not awaited, so that the next request is made while this lookup still hangs.
  const asking = completion.complete({ line: 'docker stop ', cwd: null, ai: false, wait: true })
  const pid = await eventually(
    () => readdirSync(homeOf(server)).includes('asked') && readFileSync(join(homeOf(server), 'asked'), 'utf8').trim(),
  )
  expect(await completion.complete({ line: 'docker st', cwd: null, ai: false, wait: false })).toMatchObject({
    items: [{ label: 'start' }, { label: 'stats' }, { label: 'stop' }],
  })
  completion.dispose()
  await asking
  // The server runs on this machine, so its process can be checked directly. Disposing must end
  // the program on the host, not just the waiting.
  await eventually(() => !isAlive(Number(pid)))
})
