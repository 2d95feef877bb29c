/*
 * Starts the real application and checks what happens around its windows: first and second starts,
 * profile switches, the lock, quitting, closed output, self-checks and the release of closed
 * terminals. Most tests go through `start`, which also registers the end of the application, and
 * then talk to it with `invokeIn` or scripts in the page. Results are looked for outside the page
 * as well, in the profile folder, the process list, the log and the window titles. Each test has
 * an application of its own, so none depends on another.
 */
import { chmodSync, mkdirSync, readFileSync, readdirSync, statSync, symlinkSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, onTestFinished, test } from 'vitest'
import { TEST_PASSPHRASE, invokeIn, startApplication } from '../application/application.ts'
import { LOCAL_SHELL } from '../main/container.ts'
import { eventually } from '../core/sessions.ts'
import { openLocalShell, rowsOf, shows, typeInTerminal } from '../application/window-steps.ts'
import { windowTitles } from '../desktop/person.ts'
import { soon } from '../desktop/private-desktop.ts'
import { temporaryFolder } from '../system/folder.ts'
import { descendants, isAlive } from '../system/processes.ts'

/**
 * The sidebar only has to be in the page, not visible, for the application to count as started.
 */
async function start(...options: Parameters<typeof startApplication>) {
  const application = await startApplication(...options)
  onTestFinished(() => application.end())
  await application.page.getByTestId('sidebar').waitFor({ state: 'attached' })
  return application
}
/**
 * Returns the rest of each line that begins with `smoke: `, so `smoke: PASS` gives `PASS`. Without
 * such a line the result is null, not an empty list.
 */
const smokeLines = (output: string) => output.match(/(?<=^smoke: ).*/gm)

test('a first start creates a profile; a second start passes on its link; a switch reloads; a quit leaves nothing', async () => {
  const userData = temporaryFolder()
  // Starts with wider permissions, so that 0o700 further down can only come from the application.
  chmodSync(userData, 0o755)
  const application = await start(userData, { VELMARCH_E2E: '' })
  const { page } = application
  expect(await invokeIn(page, 'lock.status')).toMatchObject({ locked: true, hasPin: false, mode: 'passphrase' })
  await invokeIn(page, 'lock.setPin', { pin: TEST_PASSPHRASE })
  expect(readdirSync(userData)).toEqual(expect.arrayContaining(['secrets.bin', 'velmarch.db']))
  // The mask drops the bits for the file type and keeps the permissions.
  expect(statSync(userData).mode & 0o777).toBe(0o700)

  expect(await application.run(['ssh://alice@db1.example.com'])).toEqual({
    status: 0,
    output: 'Velmarch is already open.\n',
  })
  await page.getByRole('dialog').getByText('db1.example.com').first().waitFor()
  // The link was shown in the existing window; no second one was opened.
  expect(page.context().pages()).toHaveLength(1)

  const { id } = await invokeIn(page, 'profiles.create', { name: 'Work' })
  // The wait begins together with the request. If it began after the answer, the reload could
  // already be over.
  await Promise.all([page.waitForEvent('load'), invokeIn(page, 'profiles.switch', { id })])
  expect((await invokeIn(page, 'profile.status')).dir).toBe(join(userData, 'profiles', id))
  // The new profile has no passphrase yet, although the first one does.
  await invokeIn(page, 'lock.setPin', { pin: TEST_PASSPHRASE })

  await invokeIn(page, 'session.open', LOCAL_SHELL)
  // Waits until the core process has a child, which is the local shell, and then returns all
  // descendants of the application. They are collected while it runs, as they could not be traced
  // to it after its end.
  const processes = await eventually(() => {
    const all = descendants(application.pid)
    const core = all.find(({ line }) => line.includes('core/main.ts'))
    return core && descendants(core.pid).length > 0 && all
  })
  // The window closes before it gets the answer.
  invokeIn(page, 'app.menuRun', { id: 'role:quit' }).catch(() => {})
  expect(await application.ended).toBe(0)
  await expect.poll(() => processes.filter(({ pid }) => isAlive(pid))).toEqual([])
  expect(readFileSync(join(userData, 'logs/velmarch.log'), 'utf8')).not.toContain(' ERROR ')
})

test('whoever leaves a profile to another computer is not told that it is open here', async () => {
  const application = await start()
  const [userData, programs] = [temporaryFolder(), temporaryFolder()]
  mkdirSync(join(userData, 'browser'))
  // Chromium's lock is a symbolic link that names a computer and a process: here process 7 on
  // `other`, the name expected in the message.
  symlinkSync('other-7', join(userData, 'browser/SingletonLock'))
  // This replaces the dialog program, as its folder comes first in `PATH`. Exit status 1 is how
  // zenity reports that a person declined.
  writeFileSync(join(programs, 'zenity'), '#!/bin/sh\nexit 1\n', { mode: 0o755 })
  const PATH = `${programs}:${process.env['PATH']}`
  const elsewhere = { VELMARCH_E2E: '', VELMARCH_PROFILE_DIR: userData, PATH }
  const { status, output } = await application.run([], elsewhere)
  expect([status, output]).toEqual([
    0,
    expect.stringMatching(/^Velmarch seems to be open on another computer, “other”.*\n$/),
  ])
})

test('a page that keeps sending requests during a profile switch never reaches the next profile', async () => {
  const { page, userData } = await start()
  const { id } = await invokeIn(page, 'profiles.create', { name: 'Work' })
  // Each answer stores the folder of the profile that gave it, and then the next request starts.
  // `sessionStorage` outlives the reload, so a request answered by the next profile would leave a
  // second folder there.
  await page.evaluate(`{
    const ask = () => velmarch.invoke('profile.status').then(({ value }) => sessionStorage.setItem(value.dir, '')).then(ask)
    void ask()
  }`)
  await Promise.all([page.waitForEvent('load'), invokeIn(page, 'profiles.switch', { id })])
  expect(await page.evaluate(`Object.keys(sessionStorage).filter((key) => key.startsWith('/'))`)).toEqual([userData])
})

test('the lock closes the developer tools and an open menu', async () => {
  const { page } = await start(undefined, { VELMARCH_E2E: '' })
  await invokeIn(page, 'lock.setPin', { pin: TEST_PASSPHRASE })
  // The developer tools are a window of their own, so they are looked for among the titles on the
  // desktop and not in the page.
  const hasTools = async () => (await windowTitles()).some((title) => title.startsWith('DevTools'))
  const hasMenu = () => page.evaluate(`document.activeElement.localName === 'desktop-layer'`)
  await invokeIn(page, 'app.menuRun', { id: 'role:toggleDevTools' })
  await soon(hasTools).toBe(true)
  await invokeIn(page, 'lock.lockNow')
  await soon(hasTools).toBe(false)

  // Unlocking comes first, so that the second lock finds an open menu and no developer tools.
  await invokeIn(page, 'lock.unlock', { pin: TEST_PASSPHRASE })
  await invokeIn(page, 'app.menuRun', { id: 'role:paste' })
  await soon(hasMenu).toBe(true)
  await invokeIn(page, 'lock.lockNow')
  await soon(hasMenu).toBe(false)
})

test('logging does not end the application after its output was closed', async () => {
  const { page, userData, closeOutput } = await start()
  closeOutput()
  // The first write finds the pipe closed, which the console itself would only survive once.
  for (let line = 0; line < 3; line++) {
    // The empty message is invalid and makes the application log a line. The request after it
    // needs an answer, which shows that the application is still running.
    await page.evaluate(`velmarch.send('session.ack', {})`)
    await invokeIn(page, 'app.info')
  }
  expect(readFileSync(join(userData, 'logs/velmarch.log'), 'utf8').match(/rejected invalid send/g)).toHaveLength(3)
})

test('each self-check passes next to the running application, and changes nothing of it', async () => {
  const application = await start()
  const { userData } = application
  const unsaved = join(userData, 'edit-in-place', 'unsaved')
  // Something unsaved in the profile, which the self-checks have to leave in place.
  mkdirSync(unsaved, { recursive: true })
  // The running application may add to its log at any time, for example about a slow turn.
  const files = () =>
    readdirSync(userData, { recursive: true, encoding: 'utf8' }).filter((name) => !/^(browser|logs)/.test(name))
  const before = files()
  // A separate folder for temporary files, so that anything the checks leave behind can be found.
  const TMPDIR = temporaryFolder()
  const check = (mode: string, settings = {}) => application.run([`--smoke-test${mode}`], { TMPDIR, ...settings })

  // `/bin/false` exits at once with a failure, so the second check can only pass if it does
  // without the core. The third gets no display.
  const [full, noCore, headless] = await Promise.all([
    check('', { VELMARCH_E2E: '' }),
    check('=no-core', { VELMARCH_CORE_BIN: '/bin/false' }),
    check('=headless', { DISPLAY: '', VELMARCH_SMOKE_UPGRADE: '1' }),
  ])
  expect(smokeLines(full.output)).toEqual([
    'renderer ok (window.velmarch: invoke,on,pathForFile,platform,send)',
    expect.stringMatching(/^node:sqlite ok/),
    'container ok (secrets: passphrase, awaiting passphrase)',
    expect.stringMatching(/^core\.hello ok/),
    'shell ok',
    'PASS',
  ])
  expect(smokeLines(noCore.output)?.slice(-2)).toEqual(['sidecar skipped (--smoke-test=no-core)', 'PASS'])
  expect(headless.output).toContain('smoke: container ok (profile open, locked=false, secrets: passphrase)')
  expect(headless.output).toContain('smoke: upgrade snapshot none (no update: ')
  expect([full.status, noCore.status, headless.status]).toEqual([0, 0, 0])
  // `before` was taken before the checks, so a file that they added or removed in the profile
  // would show here.
  expect([files(), readdirSync(TMPDIR).filter((name) => name.startsWith('velmarch'))]).toEqual([before, []])
  expect(await invokeIn(application.page, 'vaults.list')).toHaveLength(1)

  expect(await check('=fast')).toEqual({ status: 2, output: 'Unknown --smoke-test mode: fast\n' })
  const damaged = temporaryFolder()
  writeFileSync(join(damaged, 'secrets.bin'), 'damaged')
  // The same `/bin/false` must fail the full check, which does start the core.
  const failures = await Promise.all([
    check('=headless', { VELMARCH_PROFILE_DIR: damaged }),
    check('', { VELMARCH_CORE_BIN: '/bin/false' }),
  ])
  expect(failures).toMatchObject([
    { status: 1, output: expect.stringContaining('smoke: FAIL Error: the profile could not be opened: secrets, ') },
    { status: 1, output: expect.stringContaining('smoke: FAIL ') },
  ])
})

// A terminal that something still refers to would stay in memory after its tab is gone. The test
// marks the element of the first one, closes it, uses and closes a second one, and then searches
// the browser's memory for the mark.
test('the first terminal is not kept once it is closed', async () => {
  const { page } = await start()
  const closeTab = async () => {
    await page.keyboard.press('Control+Shift+W')
    await rowsOf(page).waitFor({ state: 'detached' })
  }
  await openLocalShell(page)
  await page.evaluate(`document.querySelector('.xterm').id = 'first'`)
  await closeTab()
  // The browser remembers where its selection was last: that has to be in another terminal by then.
  await openLocalShell(page)
  await typeInTerminal(page, 'x')
  // The `x` has to follow a shell prompt, so the second terminal has really taken the input.
  await shows(page, /[$#].*x/)
  await closeTab()

  const devtools = await page.context().newCDPSession(page)
  // All div elements share this prototype, so a query for it also finds those that are no longer
  // in the document.
  const expression = 'HTMLDivElement.prototype'
  const prototypeObjectId = (await devtools.send('Runtime.evaluate', { expression })).result.objectId!
  const isKept = async () => {
    // The query alone collects less: it takes whatever looks like an address on the stack for one.
    await devtools.send('HeapProfiler.collectGarbage')
    const { objectId } = (await devtools.send('Runtime.queryObjects', { prototypeObjectId })).objects
    // `this` is the array of elements that the query found.
    const functionDeclaration = `function () { return this.some(({ id }) => id === 'first') }`
    const { result } = await devtools.send('Runtime.callFunctionOn', { objectId: objectId!, functionDeclaration })
    // The answer would itself keep a terminal that was only not collected yet.
    await devtools.send('Runtime.releaseObject', { objectId: objectId! })
    return result.value
  }
  // Polled, because one collection may not free everything yet.
  await expect.poll(isKept).toBe(false)
})
