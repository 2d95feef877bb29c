/*
 * Runs imports end to end against a real container: files are written to a temporary home folder,
 * previewed, committed, and the stored records compared. The preview is what a window would see,
 * so several tests check that it holds no secrets. Real servers and the tools ssh-keyscan,
 * ssh-keygen, puttygen and mkfifo must be available. The last test needs no container and replaces
 * the registry tool with a function.
 */
import { execFileSync } from 'node:child_process'
import { existsSync, readFileSync, rmSync, truncateSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, onTestFinished, test } from 'vitest'
import { ImportKind } from '#core-model/records/import-records'
import { SAMPLES } from '../../../test/import/samples.ts'
import { writeFiles } from '../../../test/import/ssh.ts'
import { containerForTest } from '../../../test/main/container.ts'
import { startSshServer } from '../../../test/servers/sshd.ts'
import { temporaryFolder } from '../../../test/system/folder.ts'
import { readPuttySessions } from './putty-registry.ts'
import { readText } from './readers.ts'

/**
 * Each call makes a new container. Its `commit` takes the id from a preview, imports into the
 * personal vault and settles no conflict individually.
 */
async function start() {
  const main = await containerForTest()
  const { app } = main.container
  const choices = { perConflict: {}, targetVaultId: (await app.vaults.personal()).id }
  const commit = ({ previewId }: { previewId: string }) => main.invoke('import.commit', { previewId, choices })
  return { ...main, app, commit }
}

test('an imported host connects with its key through its jump host', async () => {
  const [gate, target, main] = await Promise.all([startSshServer(), startSshServer(), start()])
  for (const server of [gate, target]) onTestFinished(server.stop)
  const block = (alias: string, { host, port, username }: typeof gate) =>
    `Host ${alias}\n HostName ${host}\n Port ${port}\n User ${username}\n IdentityFile ~/.ssh/${alias}\n`
  // Each block ends with a line break, so the ProxyJump line still belongs to the block of `web`.
  const config = `${block('gate', gate)}${block('web', target)} ProxyJump gate`
  // The servers' real host keys are imported before the hosts, so that both are known when the
  // connection is made.
  const hostKeys = [gate, target].map(({ host, port }) =>
    execFileSync('ssh-keyscan', ['-p', `${port}`, host], { stdio: 'pipe' }),
  )
  writeFiles(join(main.dir, '.ssh'), {
    config,
    gate: gate.privateKey,
    web: target.privateKey,
    known: hostKeys.join(''),
  })

  const known = await main.invoke('knownHosts.importFile', { path: '~/.ssh/known' })
  const preview = await main.invoke('import.preview', { kind: 'ssh_config', path: '~/.ssh/config' })
  expect(JSON.stringify(preview)).not.toContain('PRIVATE KEY')
  expect([known.warnings, (await main.commit(preview)).created]).toEqual([[], { key: 2, group: 1, host: 2 }])
  const web = (await main.app.entities.listAll('host')).find(({ label }) => label === 'web')!
  // The callback does nothing, because opening the connection is the test: one login at each
  // server shows that `web` was reached through `gate`. The counts are polled, as the servers may
  // update them a little later.
  await (await main.container.sessions()).withHostConnection(web.id, async () => {})
  await expect.poll(() => [gate.accepted(), target.accepted()]).toEqual([1, 1])
})

test('keys that a Windows computer had elsewhere are found beside the import file and in the home folder', async () => {
  const main = await start()
  // The passphrase goes through a file, which puttygen reads; an empty file makes an unencrypted
  // key.
  const key = (name: string, passphrase: string) => {
    writeFileSync(join(main.dir, 'passphrase'), passphrase)
    const options = ['-t', 'ed25519', '-C', '', '-O', 'private', '--new-passphrase', 'passphrase', '-o', name]
    execFileSync('puttygen', options, { cwd: main.dir, stdio: 'pipe' })
    return readFileSync(join(main.dir, name), 'utf8')
  }
  const [open, locked] = [key('open', ''), key('locked', 'sesame')]
  writeFiles(main.dir, { 'moved/open.ppk': open, 'Documents/keys/locked.ppk': locked })
  // Four backslashes here are two in the .reg file, where they are escaped again, and one in the
  // path that is read from it.
  const gone = 'C:\\\\gone.ppk'
  // The first key is found by its name beside the import file, the second by the end of its path,
  // Documents/keys, in the home folder. The last two sessions, s2 and s3, share a missing key,
  // which gives one warning that names both.
  const paths = ['D:\\\\keys\\\\open.ppk', 'C:\\\\Users\\\\ann\\\\Documents\\\\keys\\\\locked.ppk', gone, gone]
  const sessions = paths.map(
    (path, index) =>
      `[HKEY_CURRENT_USER\\Software\\SimonTatham\\PuTTY\\Sessions\\s${index}]\n"HostName"="h${index}"\n"PublicKeyFile"="${path}"`,
  )
  writeFiles(main.dir, { 'moved/sessions.reg': sessions.join('\n') })

  const preview = await main.invoke('import.preview', { kind: 'putty_reg', path: '~/moved/sessions.reg' })
  expect(await main.commit(preview)).toMatchObject({
    created: { key: 2, host: 4 },
    warnings: [{ message: expect.stringContaining('“C:\\gone.ppk” for “s2, s3”') }],
  })
  // A PPK file keeps its public key in plain text, so the locked key has one without its
  // passphrase.
  expect(await main.app.entities.listAll('key')).toMatchObject([
    { label: 'open.ppk', encrypted: false },
    { label: 'locked.ppk', encrypted: true, publicKey: expect.stringMatching(/^ssh-ed25519 /) },
  ])
})

test('a key brings its certificate, and an old encrypted one is asked for its passphrase at the login or named', async () => {
  const main = await start()
  const folder = join(main.dir, '.ssh')
  const names = ['certified', 'locked', 'unknown']
  writeFiles(folder, { config: names.map((name) => `Host ${name}\n IdentityFile ~/.ssh/${name}\n`).join('') })
  const keygen = (...args: string[]) => execFileSync('ssh-keygen', ['-q', ...args], { cwd: folder })
  for (const name of ['ca', 'certified']) keygen('-t', 'ed25519', '-N', '', '-f', name)
  // Signing writes certified-cert.pub beside the key, which is where the import looks for it.
  keygen('-s', 'ca', '-I', 'ann', '-n', 'ann', 'certified')
  // The old PEM format encrypts the whole key, so its public half can only come from the .pub
  // file.
  for (const name of ['locked', 'unknown']) keygen('-t', 'rsa', '-m', 'PEM', '-N', 'sesame', '-f', name)
  // Now nothing tells the public key of `unknown`. Its host is still imported, which makes three
  // hosts but two keys, and the key is named in a warning.
  rmSync(join(folder, 'unknown.pub'))

  const report = await main.commit(await main.invoke('import.preview', { kind: 'ssh_config', path: '~/.ssh/config' }))
  expect(report).toMatchObject({
    created: { key: 2, certificate: 1, host: 3 },
    warnings: [{ message: 'The key ~/.ssh/unknown needs its passphrase. Import it in the Keychain.' }],
  })
  const [key, locked] = await main.app.entities.listAll('key')
  expect(await main.app.entities.listAll('certificate')).toMatchObject([{ keyId: key!.id, principals: ['ann'] }])
  expect(locked).toMatchObject({ label: 'locked', encrypted: true, publicKey: expect.stringMatching(/^ssh-rsa /) })
})

test('a file in Windows-1252 keeps its umlauts, also in user names', async () => {
  const main = await start()
  // The byte FC is ü in Latin-1 and in Windows-1252, but is not valid UTF-8, so the file cannot
  // pass for UTF-8.
  const sessions = '[Bookmarks]\r\nSubRep=B\xfcro\r\nm\xfcnchen=#109#0%10.0.0.1%22%j\xfcrgen%%-1%-1%%%%%0%0%0\r\n'
  writeFiles(main.dir, { sessions: Buffer.from(sessions, 'latin1') })
  await main.commit(await main.invoke('import.preview', { kind: 'mobaxterm', path: '~/sessions' }))
  expect(await main.app.entities.listAll('host')).toMatchObject([{ label: 'münchen', config: { username: 'jürgen' } }])
})

test('every format is imported completely, with passwords that the window never gets', async () => {
  const main = await start()
  // The kinds come from the schema, so a new one needs a sample too. They share one container,
  // which lets the passwords be compared once at the end.
  for (const kind of ImportKind.options) {
    // Each file starts with a byte order mark, and the registry file is UTF-16, as Windows exports
    // it.
    writeFiles(main.dir, { [kind]: Buffer.from(`\ufeff${SAMPLES[kind]}`, kind === 'putty_reg' ? 'utf16le' : 'utf8') })
    const preview = await main.invoke('import.preview', { kind, path: `~/${kind}` })
    const { stats, warnings } = preview.draft
    expect(JSON.stringify(preview)).not.toContain('secret')
    const report = await main.commit(preview)
    const { host = 0, port_forward_rule: rule = 0, known_host: known = 0 } = report.created
    // A list of known hosts creates no hosts, so either count will do.
    expect(host + known, kind).toBeGreaterThan(0)
    // The report has to keep what the preview promised: the same numbers of hosts and rules, and
    // the same warnings.
    expect([host, rule, report.warnings]).toEqual([stats.hosts, stats.rules, warnings])
  }
  const passwords = (await main.app.entities.listAll('host')).flatMap(
    ({ config }) => config.password ?? config.proxy?.password ?? [],
  )
  expect(passwords.sort()).toEqual(['=secret', 'secret', 'secret\\'])
})

test('a file elsewhere is read only after it was allowed, and a network share never', async () => {
  const { invoke } = await start()
  const elsewhere = temporaryFolder()
  const key = join(elsewhere, 'key')
  writeFiles(elsewhere, { 'more.conf': 'Host far', key: 'KEY' })
  // The second pattern begins with two slashes, since the folder's path already has one. That
  // makes it a network path, which is refused even though it leads to the same file.
  const content = `Include ${elsewhere}/*.conf /${elsewhere}/more.conf\nHost near\nIdentityFile ${key}`
  const request = { kind: 'ssh_config', content } as const

  const { draft, outsideFiles } = await invoke('import.preview', request)
  expect([draft.stats.hosts, outsideFiles]).toEqual([1, [join(elsewhere, 'more.conf'), key]])
  // The warning carries the line of `Host near`, which is 2, not that of the IdentityFile, which
  // is 3.
  expect(draft.warnings).toContainEqual(
    expect.objectContaining({ line: 2, message: `Not read: ${key} is outside your home folder` }),
  )
  expect(draft.warnings.at(-1)?.message).toContain('is a network or device path, which an import never opens')
  // Allowing the two files adds the host `far` and one key to parse. The network path was never
  // offered in outsideFiles, so it cannot be allowed this way.
  const allowed = await invoke('import.preview', { ...request, allowFiles: outsideFiles })
  expect([allowed.draft.stats.hosts, allowed.draft.keysToParse.length, allowed.outsideFiles]).toEqual([2, 1, undefined])
})

test('a folder of sessions is read; pipes, devices and huge files are refused', async () => {
  const { invoke, dir } = await start()
  writeFiles(dir, { 'Sessions/Prod/web.ini': '\ufeffS:"Hostname"=w', huge: '' })
  // One byte above the limit of 16 MiB. Truncating upwards sets the size without writing the
  // content.
  truncateSync(join(dir, 'huge'), 16 * 2 ** 20 + 1)
  execFileSync('mkfifo', [join(dir, 'pipe')])
  const { draft } = await invoke('import.preview', { kind: 'securecrt', path: '~/Sessions' })
  expect(draft.stats).toEqual({ groups: 1, hosts: 1, rules: 0, skipped: 0 })

  // The folder that was just read as SecureCRT sessions is refused here, because a CSV import
  // needs a file.
  for (const path of ['~/pipe', '~/Sessions', '/dev/zero'])
    await expect(invoke('import.preview', { kind: 'csv', path })).rejects.toThrow('is not a file')
  await expect(invoke('import.preview', { kind: 'csv', path: '~/huge' })).rejects.toThrow('16 MiB')
  // Windows treats com1 as a device even with a space and an extension after it. The platform is
  // an argument, so this runs on any system.
  await expect(readText('C:\\keys\\com1 .txt', 'win32')).rejects.toThrow(/^Choose a file, not a device$/)
})

test('a preview is dropped when the application locks', async () => {
  const { invoke, app, commit } = await start()
  const preview = await invoke('import.preview', { kind: 'csv', content: SAMPLES.csv })
  await app.lock.setPin('123456')
  app.lock.lockNow()
  // Unlocked again before the commit, so the error can only come from the dropped preview and not
  // from the lock.
  await app.lock.unlock('123456')
  await expect(commit(preview)).rejects.toMatchObject({ code: 'PREVIEW_NOT_FOUND' })
})

test('the registry is exported to a temporary file', async () => {
  let file = ''
  const text = await readPuttySessions('win32', { windir: 'D:\\Win' }, async (tool, args) => {
    file = args[2]!
    writeFileSync(file, `\ufeff${tool}`, 'utf16le')
    return ''
  })
  expect([text, existsSync(file)]).toEqual(['D:\\Win\\System32\\reg.exe', false])
  // A tool that exits with code 1 is reported as having no saved sessions. Outside Windows the
  // person is told to import a file instead.
  await expect(readPuttySessions('win32', {}, () => Promise.reject({ code: 1 }))).rejects.toThrow('No saved PuTTY')
  await expect(readPuttySessions('linux')).rejects.toThrow('import a .reg file')
})
