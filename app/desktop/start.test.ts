/*
 * Starts small programs as processes of their own on a private desktop, and checks how the
 * application claims its single instance, quits, relaunches, and copes with a browser that
 * crashes, is restricted, or cannot be found. One desktop is started before the tests and shared
 * by all of them. A test writes its program as text, runs it, and compares what it reported
 * through `say`, in order, with an expected list. Where the browser itself must misbehave, an
 * executable put first in `PATH` takes its place.
 */
import { mkdirSync, mkdtempSync, rmSync, symlinkSync, writeFileSync } from 'node:fs'
import { readdir, readFile } from 'node:fs/promises'
import { connect, type Socket } from 'node:net'
import { dirname, join } from 'node:path'
import { setTimeout } from 'node:timers/promises'
import { afterAll, beforeAll, describe, expect, onTestFinished, test } from 'vitest'
import { windowTitles } from '../../test/desktop/person.ts'
import { type PrivateDesktop, soon, startDesktop, stop } from '../../test/desktop/private-desktop.ts'
import { killProcesses } from '../../test/desktop/processes.ts'
import { outputOfLines, startProgram, writeProgram } from '../../test/desktop/program.ts'
import { asRoot } from '../../test/system/as-root.ts'
import { temporaryFolder } from '../../test/system/folder.ts'
import { findBrowser } from './browser.ts'

let desktop: PrivateDesktop
beforeAll(async () => void (desktop = await startDesktop()), 60_000)
afterAll(() => desktop.end(), 60_000)

describe('start and end', { timeout: 240_000 }, () => {
  test('of many simultaneous starts one runs and gets the arguments of the others, also after a crash', async () => {
    const file = writeProgram(`shell.on('secondInstance', ([number]) => say(number))
      if (!(await shell.claimInstance(process.argv.slice(2)))) shell.exit(0)
      setInterval(() => {}, 1000)`)
    const numbers = ['1', '2', '3', '4', '5', '6']
    // The second round runs the same file, so its copies meet whatever the stopped instance of the
    // first round left in the folder.
    for (let round = 0; round < 2; round++) {
      const copies = numbers.map((number) => ({ number, ...startProgram(file, {}, number) }))
      const running = () => copies.filter(({ child }) => child.exitCode === null)
      await soon(() => running().length).toBe(1)
      const first = running()[0]!
      // The winner hears only the others, so its own number is added. If copy 3 wins, it says 1,
      // 2, 4, 5 and 6 in some order, and sorting gives all six. A lost or doubled message would
      // break the match.
      await soon(() => [first.number, ...first.said().map(String)].sort()).toEqual(numbers)
      await stop(first.child)
    }
  })

  test('a start during a quit waits for its end, and then runs', async () => {
    // The first copy holds its quit and never calls `quit` again, so it hangs in the middle of
    // quitting until the test stops it. It would say `swallowed` if it still accepted the
    // arguments of the next start.
    const file = writeProgram(`say(await shell.claimInstance([]))
      shell.on('secondInstance', () => say('swallowed'))
      if (process.argv[2] === 'next') shell.exit(0)
      shell.on('beforeQuit', (quit) => (quit.hold(), say('quitting')))
      shell.quit()
      setInterval(() => {}, 1000)`)
    const first = startProgram(file)
    await soon(() => first.said()).toEqual([true, 'quitting'])
    const next = startProgram(file, {}, 'next')
    // It has reached the first one, which holds the connection.
    const address = `${dirname(file)}/data/instance\n`
    // The kernel lists a socket under the path it was bound to, and an accepted connection carries
    // the path of its listener. Two entries, the listener and the connection from `next`, split
    // the text into three pieces.
    await soon(async () => (await readFile('/proc/net/unix', 'utf8')).split(address).length).toBe(3)
    expect(next.said()).toEqual([])
    await stop(first.child)
    // The claim of `next` was pending until now. It becomes the instance itself, says true and
    // leaves through its own `exit(0)`.
    expect(await next.ended).toEqual({ status: 0, said: [true] })
    expect(first.said()).toEqual([true, 'quitting'])
  })

  test('a start that gives up before its answer is ignored, and later ones arrive', async () => {
    const file = writeProgram(`shell.on('secondInstance', ([number]) => say(number))
      say(await shell.claimInstance([]))
      setInterval(() => {}, 1000)`)
    const { child, said } = startProgram(file)
    await soon(said).toEqual([true])
    const call = (...args: string[]): Promise<Socket> =>
      new Promise((resolve) => {
        // Resolves on connection, not on an answer. The kernel completes a connection even while
        // the listening process is stopped, so this works after SIGSTOP too.
        const socket = connect(join(dirname(file), 'data/instance'), () => resolve(socket.end(JSON.stringify(args))))
      })
    // Its answer reaches a caller that has gone.
    child.kill('SIGSTOP')
    const hasty = await call('hasty')
    // Gives the written arguments time to leave before the socket is destroyed.
    await setTimeout(100)
    hasty.destroy()
    child.kill('SIGCONT')
    await call('next')
    // The exact list also proves that `hasty` was not reported.
    await soon(said).toEqual([true, 'next'])
    await stop(child)
  })

  test('a quit can be held, and a relaunch starts the program again as the only instance', async () => {
    // The relaunched copy is not the process that the test started, so both copies write to a
    // file. That file also tells the second copy that it is not the first, and makes it exit after
    // its claim.
    const file = writeProgram(`const { appendFileSync, existsSync } = await import('node:fs')
      const isFirst = !existsSync(here + '/log')
      const log = (text) => appendFileSync(here + '/log', text + ' ')
      log(await shell.claimInstance([]))
      if (!isFirst) shell.exit(0)
      await start()
      ;(await open()).onClosing(() => log('asked'))
      const off = shell.on('beforeQuit', (quit) => (quit.hold(), log('held'), off(), setTimeout(() => shell.quit())))
      shell.relaunch()
      shell.quit()`)
    expect(await startProgram(file).ended).toEqual({ status: 0, said: [] })
    // Polled, because the relaunched copy may still be running when the first has ended. The text
    // reads: claim granted, first quit held, claim granted again. The listener removes itself, so
    // the second `quit` goes through, and `asked` is missing because this quit does not ask the
    // window.
    await soon(() => readFile(join(dirname(file), 'log'), 'utf8')).toBe('true held true ')
  })

  test('the browser keeps no session files, which would contain typed text, no measurements, and no crash dumps outside our folder', async () => {
    const file = writeProgram(`await start()
      const window = await open()
      await new Promise((ready) => window.on('ready', ready))
      shell.quit()`)
    expect(await startProgram(file).ended).toEqual({ status: 0, said: [] })
    const files = await readdir(desktop.home, { recursive: true })
    // The slash after `Sessions` means that only entries inside such a folder count:
    // `Default/Sessions/x` would fail the test, while `Default/Sessions` alone passes.
    expect(files.filter((name) => /\/Sessions\w*\/|^\.config\/chromium|BrowserMetrics/.test(name))).toEqual([])
  })

  test('what the browser remembers of its sessions stays in memory, and goes with it', async () => {
    const memory = mkdtempSync('/dev/shm/')
    onTestFinished(() => rmSync(memory, { recursive: true }))
    // The program waits until the browser has put something into its session folder. Counting
    // earlier could miss folders that are still to come, and the check after the quit would prove
    // little.
    const file = writeProgram(`const { readdirSync } = await import('node:fs')
      await start()
      await open()
      while (readdirSync(here + '/data/browser/Default/Sessions').length === 0) await new Promise(setImmediate)
      say(readdirSync('${memory}').filter((name) => name.startsWith('browser-sessions')).length)
      shell.quit()`)
    expect(await startProgram(file, { XDG_RUNTIME_DIR: memory }).ended).toEqual({ status: 0, said: [2] })
    expect((await readdir(memory)).filter((name) => name.startsWith('browser-sessions'))).toEqual([])
  })

  // These tests need root because the browser's wrapper mounts a folder over `/etc/chromium`.
  asRoot.each([
    ['RemoteDebuggingAllowed', false],
    ['DeveloperToolsAvailability', 2],
    ['URLBlocklist', ['*']],
  ])('a managed browser whose policy %s is %j is named as what stands in the way', async (policy, value) => {
    const { folder, env } = managedBrowser()
    writeFileSync(join(folder, 'test.json'), JSON.stringify({ [policy]: value }))
    const said = await outputOfLines('await start(); await open()', env)
    expect(said).toEqual([`The browser's policy ${policy} forbids it`])
  })

  asRoot('a policy that arrives while the browser runs is named, and no browser is left without control', async () => {
    const { folder, env } = managedBrowser()
    const lines = `const { promise, resolve } = Promise.withResolvers()
      shell.on('allClosed', () => say('closed by a person'))
      await start({ failed: async (error) => resolve(error.message) })
      ;(await open()).on('ready', () => say('ready'))
      say(await promise)`
    const { said, ended } = startProgram(writeProgram(lines), env)
    await soon(said).toEqual(['ready'])
    // Written only after `ready`, so the browser has started without any policy and meets this one
    // while running.
    writeFileSync(join(folder, 'test.json'), JSON.stringify({ RemoteDebuggingAllowed: false }))
    // `closed by a person` must not appear: losing the browser to a policy is not the same as a
    // user closing the last window.
    expect((await ended).said).toEqual(['ready', expect.stringMatching(/policy RemoteDebuggingAllowed/)])
    await soon(windowTitles).toEqual([])
  })

  test('a profile that another computer seems to have open is only taken after a question', async () => {
    const file = writeProgram(`const mayTake = process.argv[2] === 'yes'
      say(await shell.claimInstance([], async (computer) => (say(computer), mayTake)))
      if (!mayTake) shell.exit(0)
      await start(); await open(); say('opened'); shell.quit()`)
    const profile = join(dirname(file), 'data/browser')
    mkdirSync(profile, { recursive: true })
    // The browser's lock is a link whose target is the computer's name, a hyphen and a process
    // number. The name here contains a hyphen itself, so only the last one may separate:
    // `old-name` and 7. The target need not exist.
    symlinkSync('old-name-7', join(profile, 'SingletonLock'))
    expect((await startProgram(file, {}, 'no').ended).said).toEqual(['old-name', false])
    // The question comes again, which shows that the refusal before it left the lock in place.
    expect((await startProgram(file, {}, 'yes').ended).said).toEqual(['old-name', true, 'opened'])
  })

  test('a browser that crashes again and again ends the application cleanly', async () => {
    // The clock is stopped: on a loaded machine, four starts take more than the minute in which they are counted.
    const file = writeProgram(`Date.now = () => 0
      shell.on('beforeQuit', () => say('quit'))
      await start()
      ;(await open()).on('ready', () => say('ready'))`)
    const { said, ended } = startProgram(file)
    // A single window says `ready` once for each browser: the first start and three restarts. The
    // fourth kill is the one after which the application gives up, with status 1 but still through
    // `beforeQuit`.
    for (let round = 1; round <= 4; round++) {
      await soon(() => said().length).toBe(round)
      killProcesses(`--user-data-dir=${dirname(file)}`, '--no-startup-window')
    }
    expect(await ended).toEqual({ status: 1, said: ['ready', 'ready', 'ready', 'ready', 'quit'] })
  })

  test('a browser that ends before it answers is started again, and what ended it is named', async () => {
    const folder = temporaryFolder()
    const env = { PATH: `${folder}:${process.env['PATH']}` }
    const install = (script: string) => writeFileSync(join(folder, 'chromium'), `#!/bin/sh\n${script}`, { mode: 0o755 })
    const end = 'echo harmless >&2; kill -KILL $$'
    // `mkdir` succeeds only once, so the first start kills itself and the second becomes the real
    // browser.
    install(`mkdir ${folder}/started && { ${end}; }; exec ${findBrowser()} "$@"`)
    expect(await outputOfLines(`await start(); await open(); say('opened')`, env)).toEqual(['opened'])
    install(end)
    expect(await outputOfLines('await start()', env)).toEqual([expect.stringMatching(/did not start: SIGKILL$/)])
    // Of the two lines on the error output, the message must quote the browser's own error and not
    // the complaint of the shell.
    install(`echo 'chromium: 9: unexpected operator\n[1:ERROR:zygote.cc] No usable sandbox!' >&2; exit 1`)
    expect(await outputOfLines('await start()', env)).toEqual([expect.stringMatching(/start: \[1:ERROR.*sandbox!$/)])
  })

  test('a browser that ends again before its windows are back does not end the application', async () => {
    const file = writeProgram(`await start()
      ;(await open()).on('ready', () => say('ready'))`)
    const folder = temporaryFolder()
    // In a background subshell `$$` is still the number of the main shell, which `exec` turns into
    // the browser. The kill therefore hits the browser, as soon as it has a process for a page.
    const endAtPage = `until pgrep -f 'type=renderer.*${dirname(file)}'; do sleep 0.01; done; kill -KILL $$`
    // The folders count the starts. The first start creates `first` and is left alone, the second
    // creates `second` and is killed, and from the third on both exist and nothing happens.
    const script = `#!/bin/sh
      { mkdir ${folder}/first || ! mkdir ${folder}/second || { ${endAtPage}; }; } >/dev/null 2>&1 &
      exec ${findBrowser()} "$@"`
    writeFileSync(join(folder, 'chromium'), script, { mode: 0o755 })
    const { said } = startProgram(file, { PATH: `${folder}:${process.env['PATH']}` })
    await soon(said).toEqual(['ready'])
    killProcesses(`--user-data-dir=${dirname(file)}`, '--no-startup-window')
    await soon(said).toEqual(['ready', 'ready'])
  })

  test('a browser that ends while a window is being opened leaves no stray window', async () => {
    // The kill has to fall between the request for a window and its completion, hence the short
    // pause after `open`, whose promise is not awaited but must reject.
    const lines = `await start()
      const { killProcesses } = await import('${new URL('../../test/desktop/processes.ts', import.meta.url).href}')
      const { promise, resolve } = Promise.withResolvers()
      await shell.displays()
      open().catch(resolve)
      await new Promise((asked) => setTimeout(asked, 30))
      killProcesses('--user-data-dir=' + here, '--no-startup-window')
      say((await promise).message)
      await open(); say('opened')`
    expect(await outputOfLines(lines)).toEqual(['The browser has ended', 'opened'])
    await soon(windowTitles).toEqual([])
  })

  test('without a display, functions that need none work, and `start` fails with the reason', async () => {
    const lines = `say([...shell.can]); say((await shell.displays()).length)
      for (const call of [shell.clipboard.readText(), shell.openDialog({})].map((call) => call.catch(String))) say(await call)
      await start()`
    // In the order of the calls: the clipboard, the file dialog, and last `start`, whose error the
    // program does not catch.
    const reasons = [/display/, /"fileDialogs"/, /Missing X server/].map((reason) => expect.stringMatching(reason))
    expect(await outputOfLines(lines, { DISPLAY: undefined })).toEqual([['links'], 1, ...reasons])
  })

  // Both variables are removed in the first case, because `sessionBus` falls back to a socket in
  // `XDG_RUNTIME_DIR`.
  test.each([
    ['none', { DBUS_SESSION_BUS_ADDRESS: undefined, XDG_RUNTIME_DIR: undefined }],
    ['a dead one', { DBUS_SESSION_BUS_ADDRESS: 'unix:path=/nowhere', DBUS_SYSTEM_BUS_ADDRESS: 'unix:path=/nowhere' }],
  ])('with %s as D-Bus address every function returns, and reports what is missing', async (_, env) => {
    // The program goes on only when the notification reports `failed`, so a silent failure would
    // hang here.
    const lines = `await start(); say([await shell.secrets.status(), shell.notify.supported(), await shell.prefersDark()])
      const notification = shell.notify.create({ title: 'a', body: 'b' })
      await new Promise((resolve) => (notification.on('failed', resolve), notification.show()))
      await shell.secrets.encrypt('text')`
    expect(await outputOfLines(lines, env)).toEqual([
      [{ available: false }, false, false],
      expect.stringMatching(/keyring is not available/),
    ])
  })

  test('the error for a missing or outdated browser names it', async () => {
    const env = { PATH: join(desktop.home, 'bin') }
    expect(await outputOfLines('await start()', env)).toEqual([expect.stringMatching(/^No browser found/)])
    const answer = JSON.stringify({ id: 1, result: { product: 'Chrome/99.0' } })
    await desktop.install('brave-browser', `printf '%s\\0' '${answer}' >&4; exec /bin/cat <&3`)
    expect(await outputOfLines('await start()', env)).toEqual([expect.stringMatching(/^Chrome\/99.0 is too old/)])
  })
})

/** A browser that follows the policies in a folder of its own, and the environment in which programs find it. */
function managedBrowser() {
  const root = temporaryFolder()
  const folder = join(root, 'policies/managed')
  mkdirSync(folder, { recursive: true })
  // Policies lie at a fixed place, so only this browser sees another folder there.
  const run = `mount --bind ${root} /etc/chromium && exec ${findBrowser()} "$@"`
  // `unshare -m` gives the browser its own view of mounts, so the rest of the system keeps its
  // `/etc/chromium`. The lone `-` fills `$0`; without it the browser would lose its first
  // argument.
  writeFileSync(join(root, 'chromium'), `#!/bin/sh\nexec unshare -m sh -c '${run}' - "$@"`, { mode: 0o755 })
  return { folder, env: { PATH: `${root}:${process.env['PATH']}` } }
}
