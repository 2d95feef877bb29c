/*
 * Runs the desktop shell against real programs and D-Bus services on a private desktop. Some
 * checks use the shell in this process; others write a small program, run it separately and
 * compare what it says, which is how restarts and start-up are covered. Effects that arrive later
 * are awaited with `soon`, which repeats its check. Where a test plays a service itself, it
 * installs the answers before it claims the bus name.
 */
import { readFile, readlink, rename, symlink, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { AsyncEntry } from '@napi-rs/keyring'
import { Message, type MessageBus, sessionBus, systemBus, Variant } from 'dbus-next'
import { expect, onTestFinished, test } from 'vitest'
import { setEnvironment } from '../../../test/desktop/environment.ts'
import { withNotes } from '../../../test/desktop/notes.ts'
import { activeTitle, xdo } from '../../../test/desktop/person.ts'
import { busNames, run, soon, stop } from '../../../test/desktop/private-desktop.ts'
import { outputOfLines, startProgram, writeProgram } from '../../../test/desktop/program.ts'
import type { NotificationOptions } from '../desktop-shell.ts'

const notes = withNotes('')

test('the clipboard offers all formats to other programs, and reads texts of any length from them', async () => {
  const { clipboard } = notes.shell
  const paste = (format: string) => run('xclip', '-selection', 'clipboard', '-out', '-target', format)
  expect(await clipboard.readText()).toBe('')
  await clipboard.write({ 'text/plain': 'pässword', 'x-kde-passwordManagerHint': Buffer.from('secret') })
  expect(await paste('TARGETS')).toContain('x-kde-passwordManagerHint')
  expect([await paste('UTF8_STRING'), await paste('x-kde-passwordManagerHint')]).toEqual(['pässword', 'secret'])

  // Two million characters, but three million bytes in UTF-8, so a transfer in pieces may also be
  // cut in the middle of a letter.
  const long = 'äb'.repeat(1_000_000)
  await clipboard.write({ 'text/plain': long })
  // Compared here, so that a failure does not print millions of characters.
  expect((await paste('UTF8_STRING')) === long).toBe(true)
  // The second write has replaced all formats of the first, not only the text.
  await expect(paste('x-kde-passwordManagerHint')).rejects.toThrow()
  // The added '!' tells this text from the one that the shell wrote itself, so it can only have
  // come from the other program.
  notes.desktop.start('xclip', '-selection', 'clipboard', '-quiet').stdin!.end(`${long}!`)
  await soon(async () => (await clipboard.readText()) === `${long}!`).toBe(true)
  // An empty text is still an offer: pasting it succeeds, whereas a missing format is rejected as
  // above.
  await clipboard.write({ 'text/plain': '' })
  expect([await paste('UTF8_STRING'), await clipboard.readText()]).toEqual(['', ''])
})

test('notifications are shown as plain text, clicked and closed while a daemon is running', async () => {
  const { notify } = notes.shell
  const heard: string[] = []
  const show = (options: NotificationOptions) => {
    const notification = notify.create(options)
    for (const event of ['show', 'click', 'close', 'failed'] as const)
      notification.on(event, () => heard.push(`${options.title} ${event}`))
    notification.show()
    return notification
  }
  expect(notify.supported()).toBe(false)
  const settings = join(notes.desktop.home, 'dunstrc')
  // With full markup the daemon announces 'body-markup', which makes the shell escape the body.
  // One left click both invokes the action and closes, and the fixed corner tells where to click.
  await writeFile(
    settings,
    '[global]\nmarkup = full\norigin = top-left\noffset = 0x0\nmouse_left_click = do_action, close_current\n',
  )
  const daemon = notes.desktop.start('dunst', '-config', settings)
  await soon(() => notify.supported()).toBe(true)

  // The null character has to be removed before the bus gets the text. Being sticky, the
  // notification does not time out before the click.
  show({ title: 'one', body: '<b>bold</b>\0', sticky: true, critical: true })
  // The window may appear later than the 'show' event, so the click is repeated until it has been
  // heard.
  await soon(async () => heard.includes('one click') || xdo('mousemove 20 20 click 1')).toBe(true)
  await soon(() => heard).toEqual(['one show', 'one click', 'one close'])
  expect(await run('dunstctl', 'history')).toContain('&lt;b&gt;bold')
  // `close` comes before the daemon has given an id, and must wait for it instead of being lost.
  // The slice skips the three events of the first notification.
  show({ title: 'two', body: '', sticky: true }).close()
  await soon(() => heard.slice(3)).toEqual(['two show', 'two close'])

  await stop(daemon)
  await soon(() => notify.supported()).toBe(false)
  // With no daemon to answer, the call fails, and 'failed' is the only event: neither 'show' nor
  // 'close' follows.
  show({ title: 'three', body: '' })
  await soon(() => heard.slice(5)).toEqual(['three failed'])
})

test('secrets survive a restart, and are unavailable while the keyring is missing or locked', async () => {
  const status = 'say(await shell.secrets.status())'
  expect(await outputOfLines(status)).toEqual([{ available: false }])
  // The daemon reads the password for its keyring from its input. The same one is typed into the
  // prompt at the end.
  notes.desktop.start('gnome-keyring-daemon', '--foreground', '--components=secrets', '--unlock').stdin!.end('password')
  await soon(busNames).toContain('org.freedesktop.secrets')

  // As earlier versions have left it. Whoever cannot read it any more has lost their profile.
  const entry = new AsyncEntry('notes', 'storage-key', { linux: { store: 'secret-service' } })
  // The key and the sealed bytes are fixed, so this also fails if the entry's name, the key's
  // encoding or the layout of sealed bytes changes.
  await entry.setPassword(Buffer.alloc(32, 7).toString('base64'))
  const earlier = '6b73310101010101010101010101011184e17439d681d3f11e4c0406ced823db507da57cd66a'
  expect(await outputOfLines(`say(await shell.secrets.decrypt(Buffer.from('${earlier}', 'hex')))`)).toEqual(['gehéim'])

  // The program that seals has ended before another one opens the bytes, so the key must come from
  // the keyring and not from memory.
  const [state, sealed] = await outputOfLines(`${status}; say((await shell.secrets.encrypt('gehéim')).toHex())`)
  expect(state).toEqual({ available: true, backend: 'secret-service' })
  const open = `const bytes = Buffer.from('${String(sealed)}', 'hex'); say(await shell.secrets.decrypt(bytes))`
  // The mark and the nonce take 3 + 12 bytes, so index 16 is the second byte of the ciphertext.
  // One flipped bit there makes the check of the tag fail.
  expect(await outputOfLines(`${open}; bytes[16] ^= 1; await shell.secrets.decrypt(bytes)`)).toEqual([
    'gehéim',
    expect.stringMatching(/authenticate/),
  ])

  const lock = ['org.freedesktop.Secret.Service.Lock', 'array:objpath:/org/freedesktop/secrets/collection/login']
  await run(
    'dbus-send',
    '--session',
    '--print-reply',
    '--dest=org.freedesktop.secrets',
    '/org/freedesktop/secrets',
    ...lock,
  )
  // The keyring needs this program to ask for the password, so its name must be on the bus before
  // anything requests the key.
  notes.desktop.start('/usr/libexec/gcr-prompter')
  await soon(busNames).toContain('SystemPrompter')
  // A refusal also answers the first who needs the key. Only then is the person asked again.
  const refused = `await shell.secrets.encrypt('').catch(() => say('refused'))`
  // The first status opens the prompt and the second repeats its result. The failed encryption
  // uses up that same refusal, so only the decryption after it opens a new prompt.
  const { said, ended } = startProgram(writeProgram(`${status}; ${status}; ${refused}; ${open}; shell.quit()`))
  await soon(activeTitle).toMatch(/Unlock/)
  await xdo('key Escape')
  // Three answers after a single Escape: one refusal has served all of them.
  await soon(said).toEqual([{ available: false }, { available: false }, 'refused'])
  await soon(activeTitle).toMatch(/Unlock/)
  await xdo('key p a s s w o r d Return')
  expect((await ended).said.at(-1)).toBe('gehéim')
})

test('sleep, wake-up and a locked screen are reported, but sleep only from the system bus', async () => {
  const heard: string[] = []
  for (const event of ['suspend', 'resume', 'lockScreen'] as const)
    onTestFinished(notes.shell.on(event, () => heard.push(event)))
  const login = systemBus()
  onTestFinished(() => login.disconnect())
  // The signature needs one 'b' for each boolean, and is empty for a signal without a body.
  const tell = (part: string, member: string, ...body: boolean[]) =>
    login.send(
      Message.newSignal(
        '/org/freedesktop/login1',
        `org.freedesktop.login1.${part}`,
        member,
        'b'.repeat(body.length),
        body,
      ),
    )
  // Sent before this connection owns the login service's name, so it must be ignored. Otherwise
  // 'suspend' would be heard twice.
  tell('Manager', 'PrepareForSleep', true)
  await login.requestName('org.freedesktop.login1', 0)
  tell('Manager', 'PrepareForSleep', true)
  tell('Manager', 'PrepareForSleep', false)
  // This comes from the manager's path, not from a session's. It counts because the shell, not
  // knowing its own session, accepts a lock from any path.
  tell('Session', 'Lock')
  await soon(() => heard).toEqual(['suspend', 'resume', 'lockScreen'])
  // The end of a screen saver is sent first and must not be reported, so just one more event is
  // expected.
  for (const isActive of [false, true])
    await run(
      'dbus-send',
      '--session',
      '--type=signal',
      '/',
      'org.gnome.ScreenSaver.ActiveChanged',
      `boolean:${isActive}`,
    )
  await soon(() => heard.slice(3)).toEqual(['lockScreen'])
})

test('a registered link starts the program, until it is removed', async () => {
  // One program in three roles, by its first argument: it registers, removes, or, when started by
  // a link, writes that link to a file beside itself.
  const file = writeProgram(`const { links } = shell
    const [, , what] = process.argv
    if (what === 'register') say(await Promise.all(['note', 'memo', 'task', '../x'].map((scheme) => links.register(scheme))))
    else if (what === 'remove') say([await links.remove('note'), ...(await Promise.all(['note', 'memo', 'task'].map((scheme) => links.isOurs(scheme))))])
    else (await import('node:fs')).writeFileSync(here + '/main.mjs.link', what)`)
  // The last scheme does not match the allowed pattern and gives false. The other three are
  // requested at once, and must not overwrite each other's line in the shared file of defaults.
  expect((await startProgram(file, {}, 'register').ended).said).toEqual([[true, true, true, false]])
  // A shell that interpreted the command would change '$d' and split at '&'. The link has to
  // arrive whole, as one argument.
  await notes.shell.openExternal('note://a/b?c=$d&e')
  await soon(() => readFile(`${file}.link`, 'utf8')).toBe('note://a/b?c=$d&e')

  // Another program takes over this scheme, so it is no longer ours although our entry still
  // exists.
  await run('xdg-mime', 'default', 'other.desktop', 'x-scheme-handler/task')
  const [list, dotfile] = [join(notes.desktop.home, '.config/mimeapps.list'), join(notes.desktop.home, 'dotfile')]
  // Some people keep their settings elsewhere and link to them. Removing must then rewrite the
  // target.
  await rename(list, dotfile)
  await symlink(dotfile, list)
  expect((await startProgram(file, {}, 'remove').ended).said).toEqual([[true, false, true, false]])
  // Renaming the new copy over the link itself would have left a plain file here, and `readlink`
  // would fail.
  expect(await readlink(list)).toBe(dotfile)
})

test('opening fails for a missing file, an invalid address, and one without a program', async () => {
  const { shell, desktop } = notes
  // This opener notes its argument, then succeeds for folders only and ends with status 3 for
  // anything else.
  await desktop.install('xdg-open', `printf %s "$1" > "$HOME/opened"; [ -d "$1" ] || exit 3`)
  await shell.openPath(desktop.home)
  await soon(() => readFile(join(desktop.home, 'opened'), 'utf8')).toBe(desktop.home)
  // The error names the missing file instead of status 3, so it does not come from the opener.
  await expect(shell.openPath(join(desktop.home, 'missing'))).rejects.toThrow('ENOENT')
  // Passed on, this would be read as an option of the opener and not as an address.
  await expect(shell.openExternal('--help')).rejects.toThrow('Invalid URL')
  await expect(shell.openExternal('other://a')).rejects.toThrow('status 3')
})

test('languages, downloads folder and colour scheme follow the settings of the user', async () => {
  const { shell, desktop } = notes
  // The second variable names de_AT again, with an encoding and a modifier. The result has it
  // once, without either.
  onTestFinished(setEnvironment({ LANGUAGE: 'pt_BR:de_AT', LC_ALL: 'de_AT.UTF-8@euro' }))
  expect(shell.languages()).toEqual(['pt-BR', 'de-AT'])
  // The file holds '$HOME' literally, so whoever reads it has to expand it.
  await writeFile(join(desktop.home, '.config/user-dirs.dirs'), 'XDG_DOWNLOAD_DIR="$HOME/Téléchargements"\n')
  expect(shell.folder('downloads')).toBe(join(desktop.home, 'Téléchargements'))
  const portal = sessionBus({ busAddress: `unix:socket=\0${desktop.home}/session` })
  onTestFinished(() => portal.disconnect())
  // Whatever is asked, the answer is the number 1 inside two variants, which the shell must unwrap
  // to find a dark scheme.
  portal.addMethodHandler((call: Message) => {
    portal.send(Message.newMethodReturn(call, 'v', [new Variant('v', new Variant('u', 1))]))
    return true
  })
  await portal.requestName('org.freedesktop.portal.Desktop', 0)
  await soon(() => shell.prefersDark()).toBe(true)
})

/** Stands in for the desktop's accessibility services. `event` is what a running program listens to. */
async function startAccessibility(event: string): Promise<MessageBus> {
  // Two spellings of one socket: programs are given the 'abstract=' form, while the library used
  // here takes a path that begins with a null character.
  const address = `unix:abstract=${notes.desktop.home}/session`
  const services = sessionBus({ busAddress: address.replace('abstract=', 'socket=\0') })
  onTestFinished(() => services.disconnect())
  // Answers go by the member's name alone. The address returned is that of this same bus, so one
  // connection can play both services.
  const answers: Record<string, [signature: string, value: unknown]> = {
    Get: ['v', new Variant('b', true)],
    GetAddress: ['s', address],
    GetRegisteredEvents: ['a(ss)', [[':1.9', event]]],
  }
  services.addMethodHandler((call: Message) => {
    const [signature, value] = answers[call.member!]!
    services.send(Message.newMethodReturn(call, signature, [value]))
    return true
  })
  for (const name of ['org.a11y.Bus', 'org.a11y.atspi.Registry']) await services.requestName(name, 0)
  return services
}

test('with a screen reader, the browser describes its pages to it', async () => {
  await startAccessibility('Object:StateChanged:Checked')
  // The process list covers the whole computer. Only command lines that contain this program's own
  // folder count, which leaves out other browsers.
  const lines = `await start(); await open()
    const { execFileSync } = await import('node:child_process')
    const browsers = execFileSync('ps', ['-eo', 'args'], { encoding: 'utf8' }).split('\\n').filter((line) => line.includes(here))
    say([shell.hasScreenReader, browsers.some((line) => line.includes('--force-renderer-accessibility'))])`
  expect(await outputOfLines(lines)).toEqual([[true, true]])
  // The shell in this process has noticed nothing, so the result above belongs to the program
  // started after the services.
  expect(notes.shell.hasScreenReader).toBe(false)
})

test('a screen keyboard is no screen reader; one that is started later is reported', async () => {
  // This listener is registered from the beginning, but follows only text, so it must not count.
  const services = await startAccessibility('Object:TextChanged:Insert')
  const lines = `shell.on('screenReader', () => say(shell.hasScreenReader)); await start(); say(shell.hasScreenReader)`
  const { said } = startProgram(writeProgram(lines))
  // A signal reaches only those who already listen, so the program's first answer is awaited
  // before one is sent.
  await soon(said).toEqual([false])
  const [path, registry] = ['/org/a11y/atspi/registry', 'org.a11y.atspi.Registry']
  // The program, the event and an empty list, as in the signature 'ssas'. The shell looks at the
  // second.
  const added = [':1.9', 'Object:StateChanged:Checked', []]
  services.send(Message.newSignal(path, registry, 'EventListenerRegistered', 'ssas', added))
  await soon(said).toEqual([false, true])
})

test('a document is printed on A4 and its scripts do not run', async () => {
  // The break makes two pages. If the script ran, the title in the PDF would be 'Ran'.
  const html = '<title>Report</title><p style="break-after: page">one<p>two<script>document.title = "Ran"</script>'
  const pdf = Buffer.from(await notes.shell.printPdf(html, { landscape: true })).toString('latin1')
  expect(pdf).toMatch(/^%PDF[^]*\/Title \(Report\)/)
  // A4 on its side is about 842 by 595 points. The pattern leaves the last digits open for
  // rounding, and finds one box for each of the two pages.
  expect(pdf.match(/\/MediaBox \[0 0 84\d\S* 59\d/g)).toHaveLength(2)
})
