/*
 * Drives the snippets view in a browser against a simulated main process. Each test calls
 * openSnippets, which answers the bridge calls from the fixtures below, registers the feature and
 * opens the view. The test then clicks and types as a person would, and checks both the page and
 * the requests recorded by main.asked. Events such as session or run states come from main.emit,
 * so a test decides when they arrive relative to an answer. The fixtures are shared by the tests,
 * which replace answers instead of changing records.
 */
import { expect, test } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import type { FleetRunView } from '#contract/ipc/views/fleet'
import { internalError } from '#core-model/errors'
import { defaultSettings } from '#core-model/settings/settings'
import type { Snippet } from '#core-model/snippets/snippets'
import { hostIn, packageIn, snippetIn, vaultWith, viewOf } from '../../../../test/profile/records.ts'
import { seriousFindings } from '../../../../test/window/axe.ts'
import type { Answers } from '../../../../test/window/bridge.ts'
import { forThisTest } from '../../../../test/window/frame.tsx'
import { button } from '../../../../test/window/kit.tsx'
import { openWorkspace, resolvedAlone } from '../../../../test/window/workspace.ts'
import { navigateTo } from '../../frame/navigation.ts'
import { useUiStore } from '../../state/ui.ts'
import { tabOps } from '../../workspace/tab-ops.ts'
import '../prompts/index.ts'
import { registerSnippetsFeature } from './register.ts'
import { useFleetRuns } from './runs/store.ts'

/**
 * Records of both vaults are listed together, so tests can check what happens when a snippet and a
 * host belong to different vaults.
 */
const [own, theirs] = [vaultWith('owner'), vaultWith('view')]
const docker = { ...packageIn(own), name: 'Docker' }
const hosts = ['web', 'db', 'gate'].map((label) => hostIn(own, { label }))
/**
 * The cast promises three entries, because map returns an array type of unknown length.
 */
const [web, db, gate] = hosts as [(typeof hosts)[0], (typeof hosts)[0], (typeof hosts)[0]]
const prune = snippetIn(own, { name: 'Prune', script: 'docker system prune', packageId: docker.id })
/**
 * lines has a default of 100 and file has none, so a test that fills in file alone gets a complete
 * command.
 */
const tail = snippetIn(own, { name: 'Tail', script: 'tail -n {{lines:100}} {{file}}' })
const note = snippetIn(own, { name: 'Ticket', script: 'see OPS-1', kind: 'note' })
const lab = hostIn(theirs, { label: 'lab' })
// A shared snippet cannot choose the person's own hosts.
const shared = snippetIn(theirs, { name: 'Shared', script: 'w', targetHostIds: [web.id, lab.id] })

/**
 * Anchored at the start but not at the end, so an option still matches when more text follows the
 * snippet's name.
 */
const row = (name: string) => page.getByRole('option', { name: new RegExp(`^${name}`) })
const dialog = page.getByRole('dialog')
/**
 * Without exact, a string name also matches as part of a longer one, and the locator could find
 * several fields.
 */
const field = (name: string) => dialog.getByRole('textbox', { name, exact: true })
const shortcut = dialog.getByRole('button', { name: /^Keyboard shortcut:/ })
const inDialog = (name: string) => dialog.getByRole('button', { name, exact: true })

async function openSnippets(answers: Answers = {}, records: readonly Snippet[] = [prune, tail, note, shared]) {
  // Lists and single lookups read these same rows. A save is echoed back and a delete answers
  // nothing, and neither changes the rows, so tests check the requests instead of waiting for the
  // list to change.
  const rows = [...records, docker, ...hosts, lab].map(viewOf)
  const window = await openWorkspace({
    'vaults.list': () => [own, theirs],
    'entities.list': ({ type }) => rows.filter((entity) => entity.type === type),
    'entities.get': ({ id }) => rows.find((entity) => entity.id === id) ?? null,
    'entities.save': ({ entity }) => viewOf(entity) as never,
    'entities.delete': () => {},
    'hosts.resolve': ({ hostId }) => resolvedAlone(hosts.find(({ id }) => id === hostId)!),
    'settings.set': ({ patch }) => ({ ...defaultSettings(), ...patch }) as never,
    ...answers,
  })
  forThisTest(registerSnippetsFeature())
  // The store belongs to the module and outlives a test, so runs left by an earlier one would
  // otherwise appear here.
  useFleetRuns.setState({ runs: [] })
  navigateTo('snippets')
  return window
}

test('snippets are found by their script and package, and Enter edits one', async () => {
  const { main } = await openSnippets()
  await row('Tail').click()
  expect(await seriousFindings()).toEqual([])
  // The words differ in case and order from the script "docker system prune", so a match shows
  // that the search takes them one by one. Tail contains neither.
  await page.getByRole('searchbox', { name: 'Search snippets' }).fill('SYSTEM docker')
  await expect.element(row('Tail')).not.toBeInTheDocument()
  await button('Clear').click()
  // Prune is the one snippet fixture with this package's id, so Tail has to leave the list again.
  await button('Docker 1').click()
  await expect.element(row('Tail')).not.toBeInTheDocument()
  await row('Prune').click()
  await userEvent.keyboard('{Enter}')
  await field('Description').fill('frees room')
  expect(await seriousFindings()).toEqual([])
  await inDialog('Save').click()
  await expect.element(dialog).not.toBeInTheDocument()
  // Checks that changing the description leaves the package as it was. toMatchObject ignores the
  // fields not listed.
  expect(main.asked('entities.save')).toMatchObject([
    { entity: { id: prune.id, description: 'frees room', packageId: docker.id } },
  ])
})

test('a new snippet is created in the selected package, and its shortcut is stored on this device', async () => {
  const { main } = await openSnippets()
  await button('Docker 1').click()
  await button('New snippet').click()
  await field('Name').fill('Logs')
  await field('Script').fill('docker logs app')
  await shortcut.click()
  // A combination that the terminal itself needs is refused, and the refusal also blocks saving:
  // the list of saves is still empty after Save is clicked.
  await userEvent.keyboard('{Control>}c{/Control}')
  await expect.element(dialog.getByRole('alert')).toMatchTextContent('The terminal needs Ctrl+C')
  await inDialog('Save').click()
  expect(main.asked('entities.save')).toEqual([])
  await shortcut.click()
  await userEvent.keyboard('{F9}')
  await inDialog('Save').click()
  await expect.element(dialog).not.toBeInTheDocument()
  // The default keeps the destructuring from throwing when nothing was saved, so the expectation
  // below fails with a readable message instead.
  const [{ entity } = { entity: undefined }] = main.asked('entities.save')
  expect(entity).toMatchObject({ name: 'Logs', vaultId: own.id, packageId: docker.id, targetHostIds: [] })
  // An ordinary script is stored without a kind, unlike the note fixture, which carries one.
  expect(entity).not.toHaveProperty('kind')
  // The shortcut goes into a settings patch under the id of the snippet just created, so that id
  // has to be the one in the saved entity.
  expect(main.asked('settings.set')).toEqual([{ patch: { snippetShortcuts: { [entity!.id]: 'F9' } } }])
})

test('a macro with an error cannot be saved', async () => {
  const { main } = await openSnippets()
  await button('New snippet').click()
  await field('Name').fill('Root')
  await dialog.getByRole('radio', { name: 'Macro' }).click()
  await field('Steps').fill('send id\nsend secret identity "root"')
  await inDialog('Save').click()
  // A refused save moves the focus to the field with the error.
  await expect.element(field('Steps')).toHaveFocus()
  await expect
    .element(dialog.getByRole('alert'))
    .toMatchTextContent('Line 2: a secret is typed only right after a wait')
  expect(main.asked('entities.save')).toEqual([])
})

test('AI asks before it replaces a script, and sets only an empty name', async () => {
  const ready = { kind: 'openai', baseUrl: 'https://ai.example', model: 'm' } as const
  const { main } = await openSnippets({
    'settings.get': () => ({ ...defaultSettings(), aiEnabled: true, 'ai.provider': ready }) as never,
    'ai.preview': ({ prompt }) =>
      ({ prompt: { text: prompt, spans: [] }, hidden: 0, confirm: false, nonce: 'n' }) as never,
    'ai.complete': () => ({ text: 'rm -rf /', name: 'Clean', warning: 'Recursive delete of the root filesystem' }),
  })
  await button('New snippet').click()
  // An existing script is what makes the question appear. The name stays empty, so the suggested
  // one may fill it.
  await field('Script').fill('old')
  await field('Describe what it should do').fill('clean up')
  await userEvent.keyboard('{Enter}')
  await expect.element(page.getByRole('dialog', { name: 'Replace the script?' })).toBeVisible()
  // The question comes before the request: until it is confirmed, the AI has not been asked for a
  // script.
  expect(main.asked('ai.complete')).toEqual([])
  await page.getByRole('dialog', { name: 'Replace the script?' }).getByRole('button', { name: 'Confirm' }).click()
  await expect.element(field('Script')).toHaveValue('rm -rf /')
  await expect.element(field('Name')).toHaveValue('Clean')
  await expect.element(dialog).toMatchTextContent('Review carefully before running: Recursive delete')
  // The answer fills the editor but saves nothing. That still takes a click on Save.
  expect(main.asked('entities.save')).toEqual([])
})

test('variables are asked for before a run, and then the terminal is shown; a note can only be pasted', async () => {
  // Builds the text from the values it receives, so the 100 seen below shows that the default of
  // lines was sent along with the typed file.
  const { typed, open } = await openSnippets({
    'snippets.render': ({ values }) => ({ script: `tail -n ${values['lines']} ${values['file']}` }),
  })
  // A terminal has to be open before Run has somewhere to type. The view is then switched back to
  // the snippets.
  await open()
  navigateTo('snippets')
  await row('Ticket').click()
  await expect.element(button('Paste')).toBeVisible()
  await expect.element(button('Run')).not.toBeInTheDocument()
  await row('Tail').click()
  await button('Run').click()
  await field('file').fill('syslog')
  await expect.element(dialog).toMatchTextContent('tail -n 100 syslog')
  await userEvent.keyboard('{Enter}')
  // Polled, because the view changes some time after the key press, once the script has been
  // rendered and sent.
  await expect.poll(() => useUiStore.getState().view).toBe('tabs')
  expect(typed()).toEqual(['tail -n 100 syslog⏎'])
})

test('a snippet runs in the only connected terminal, and in none whose session has ended', async () => {
  const { main, open } = await openSnippets()
  await open()
  await open()
  navigateTo('snippets')
  await row('Prune').click()
  // Of the two open sessions, s1 is left, so Run stays enabled without a choice of terminal.
  main.emit('session.state', { sessionId: 's2', state: 'closed' })
  await expect.element(page.getByText(/^Run in /).first()).toBeVisible()
  await expect.element(button('Run')).toBeEnabled()
  // Now both panes have lost their session, and an open pane alone is no target.
  main.emit('session.state', { sessionId: 's1', state: 'closed' })
  await expect.element(page.getByText(/^To run it in a terminal/)).toBeVisible()
  for (const name of ['Run', 'Paste', 'Run in all tabs']) await expect.element(button(name)).toBeDisabled()
})

test('the editor of a snippet that is deleted meanwhile closes, or creates it again if something was typed', async () => {
  const { main } = await openSnippets()
  const remove = ({ id }: Snippet) => {
    // Wraps the answer in force at the time, so a second removal adds to the first: after both,
    // neither Tail nor Prune is listed.
    const before = main.answers['entities.list']!
    main.answers['entities.list'] = async (input) => (await before(input)).filter((entity) => entity.id !== id)
    main.answers['entities.get'] = () => null
    // Sent after the answers have changed, because a view that reads again on this event would
    // otherwise still find the snippet.
    main.emit('entities.changed', { types: ['snippet'], ids: [id] })
  }
  await row('Tail').dblClick()
  // Typed text is what keeps the editor open with a warning. The untouched editor of Prune below
  // just closes.
  await field('Name').fill('typed')
  remove(tail)
  await expect.element(row('Tail')).not.toBeInTheDocument()
  await expect.element(dialog.getByRole('alert')).toMatchTextContent('This item was deleted.')
  await inDialog('Save').click()
  await expect.element(dialog).not.toBeInTheDocument()
  // Saved under its old id and with the script that was not edited, so the deleted snippet comes
  // back whole.
  expect(main.asked('entities.save')).toMatchObject([{ entity: { id: tail.id, name: 'typed', script: tail.script } }])
  await row('Prune').dblClick()
  // Waits for the editor to open. Otherwise the last expectation could pass before a dialog had
  // ever appeared.
  await expect.element(field('Name')).toBeVisible()
  remove(prune)
  await expect.element(dialog).not.toBeInTheDocument()
})

test('a package is deleted alone or with its snippets', async () => {
  const { main } = await openSnippets()
  await button('Manage packages…').click()
  await inDialog('Delete Docker').click()
  await page.getByRole('button', { name: 'Delete its snippets too' }).click()
  await inDialog('Delete Docker').click()
  await page.getByRole('button', { name: 'Keep its snippets' }).click()
  // The simulated delete leaves the rows alone, so Docker can be deleted twice: first together
  // with Prune, then by itself.
  await expect.poll(() => main.asked('entities.delete')).toEqual([{ ids: [prune.id, docker.id] }, { ids: [docker.id] }])
})

test('new terminals show the sessions that the main process has opened, each in its size', async () => {
  const error = { code: 'NOT_FOUND', message: 'Host not found' }
  const { main } = await openSnippets({
    'snippets.runOnHosts': ({ hostIds }) => ({
      results: hostIds.map((hostId) =>
        hostId === gate.id ? { hostId, sessionId: null, error } : { hostId, sessionId: `for ${hostId}` },
      ),
    }),
  })
  await row('Prune').click()
  await button('Run on hosts…').click()
  for (const name of ['web', 'db', 'gate']) await dialog.getByRole('checkbox', { name }).click()
  expect(await seriousFindings()).toEqual([])
  await inDialog('Run on 3 hosts').click()
  // The tabs are opened before the toasts are shown, so once this text is visible the panes can be
  // read without polling.
  await expect.element(page.getByText('Could not start on 1 host')).toBeVisible()
  // Panes follow the order of the results, here that of the requested host ids, not the order of
  // the clicks. The host gate has no session and gets no pane.
  expect(tabOps.allTerminalPanes().map(({ title, sessionId }) => [title, sessionId])).toEqual([
    ['db', `for ${db.id}`],
    ['web', `for ${web.id}`],
  ])
  main.emit('session.state', { sessionId: `for ${web.id}`, state: 'ready' })
  // Counts distinct sessions, since one may report its size more than once.
  await expect.poll(() => new Set(main.asked('session.resize').map(({ sessionId }) => sessionId)).size).toBe(2)
  // Their output waits for that.
  await expect.poll(() => main.asked('session.shown').length).toBe(2)
  // Each pane was given its session at once, so none opened a second one for the same host.
  expect(main.asked('session.open')).toEqual([])
})

test('a run that ends before its request is answered is shown as ended, with its output as text, until dismissed', async () => {
  const view = (running: boolean, status: FleetRunView['hosts'][number]['status']): FleetRunView => ({
    runId: 'r',
    title: 'Shared',
    startedAt: 1,
    running,
    hosts: [
      {
        hostId: lab.id,
        label: 'lab',
        status,
        exitCode: running ? null : 3,
        durationMs: 5,
        preview: ['ada'],
        truncated: false,
        // Its message is for logs.
        error: {
          code: 1,
          kind: 'CONNECT_TIMEOUT',
          message: '',
          details: { fault: { kind: 'CONNECT_TIMEOUT', host: 'lab' } },
        },
      },
    ],
  })
  const { main } = await openSnippets({
    'fleet.run.start': () => {
      // The event comes before the answer, so the store already holds the ended run when the older
      // view is returned. askForRun finds a run that was not there before the request and drops
      // the answer. Otherwise the run would appear to be waiting again.
      main.emit('fleet.run.state', view(false, 'failed'))
      return view(true, 'waiting')
    },
    'fleet.run.output': () => ({ text: '\x1b]0;title\x07<b>ada</b>\r\nbob\x1b[1A' }),
    'fleet.run.forget': () => {},
  })
  await row('Shared').click()
  await button('Run on hosts…').click()
  await dialog.getByRole('radio', { name: 'Collect results' }).click()
  await inDialog('Run on 1 host').click()
  await expect.element(dialog).toMatchTextContent('Finished on 1 host. Failed: 1 (lab)')
  // No host was ticked by hand: lab comes from the snippet's targets, and web, which is in the
  // other vault, is left out.
  expect(main.asked('fleet.run.start')).toEqual([
    { snippetId: shared.id, script: shared.script, values: {}, hostIds: [lab.id] },
  ])
  expect(await seriousFindings()).toEqual([])
  await dialog.getByRole('button', { name: /^Show output/ }).click()
  // The error's message is empty, so this sentence has to be built from its details.
  await expect.element(dialog).toMatchTextContent('lab did not answer in time.')
  // The title sequence and the cursor movement are gone, while the tags appear as plain characters
  // instead of becoming bold text.
  await expect.element(dialog).toMatchTextContent('<b>ada</b> bob')
  await inDialog('Close').click()
  // The first Close leaves the run in the list. This one dismisses it, which also makes the main
  // process forget it.
  await page.getByRole('list', { name: 'Collect results' }).getByRole('button', { name: 'Close' }).click()
  await expect.poll(() => main.asked('fleet.run.forget')).toEqual([{ runId: 'r' }])
  await expect.element(page.getByRole('list', { name: 'Collect results' })).not.toBeInTheDocument()
})

test('of the hosts of a run, its snippet remembers those of its own vault', async () => {
  const { main } = await openSnippets({ 'fleet.run.start': () => Promise.reject(internalError('GONE', 'Not now')) })
  await row('Prune').click()
  await button('Run on hosts…').click()
  await dialog.getByRole('radio', { name: 'Collect results' }).click()
  const keep = dialog.getByRole('checkbox', { name: 'Save these targets as default' })
  await dialog.getByRole('checkbox', { name: 'lab' }).click()
  // With lab alone there is no host from the snippet's own vault, so there is nothing to save as a
  // default.
  await expect.element(keep).toBeDisabled()
  await dialog.getByRole('checkbox', { name: 'web' }).click()
  await keep.click()
  await inDialog('Run on 2 hosts').click()
  await expect.element(dialog).toMatchTextContent('Not now')
  // The targets are saved although the run was refused, and lab is left out although it was part
  // of the request.
  expect(main.asked('entities.save')).toMatchObject([{ entity: { id: prune.id, targetHostIds: [web.id] } }])
})

test('cancelling a run skips the hosts that wait, and offers to stop the others together', async () => {
  const ids = [web.id, db.id, gate.id]
  // running stays true whatever the statuses are, so the run remains cancellable throughout the
  // test.
  const view = (statuses: FleetRunView['hosts'][number]['status'][]): FleetRunView => ({
    runId: 'r',
    title: 'Shared',
    startedAt: 1,
    running: true,
    hosts: statuses.map((status, at) => {
      const host = { hostId: ids[at]!, label: `host ${at}`, exitCode: null, durationMs: null, preview: [] }
      return { ...host, status, truncated: false }
    }),
  })
  const { main } = await openSnippets({
    'fleet.run.start': () => view(['running', 'running', 'waiting']),
    'fleet.run.cancel': () => main.emit('fleet.run.state', view(['running', 'running', 'cancelled'])),
    'fleet.run.stop': () => {},
  })
  await row('Shared').click()
  await button('Run on hosts…').click()
  await dialog.getByRole('radio', { name: 'Collect results' }).click()
  // The dialog has one host, but the simulated answer reports three, and the progress shown comes
  // from that answer.
  await inDialog('Run on 1 host').click()
  await expect.element(inDialog('Cancel run')).toBeVisible()
  const payload = { keyRef: 'k', keyLabel: 'work', hopLabel: 'gate', attempt: 1 }
  // The jobId ties a prompt to the run. The same payload without it belongs to something else and
  // must not offer to cancel the run.
  const ofRun = { ...payload, jobId: 'r' }
  main.emit('prompt.request', { promptId: 'p', kind: 'passphrase', payload: ofRun })
  const question = page.getByRole('dialog', { name: /gate/ })
  await expect.element(question.getByRole('checkbox')).toBeChecked()
  await question.getByRole('button', { name: 'Cancel run' }).click()
  expect(main.sent('prompt.respond')).toMatchObject([{ response: { cancel: true } }])
  await button('Let it finish').click()
  // Letting it finish sends nothing more: one cancel for the waiting host, and no stop.
  expect([main.asked('fleet.run.cancel').length, main.asked('fleet.run.stop')]).toEqual([1, []])
  await inDialog('Cancel run').click()
  await button('Stop on 2 hosts').click()
  // The third host was already cancelled while waiting, so a stop goes to the two where the
  // command has begun.
  expect(main.asked('fleet.run.stop')).toEqual([web.id, db.id].map((hostId) => ({ runId: 'r', hostId })))

  main.emit('fleet.run.state', view(['done', 'done', 'connecting']))
  // Not of the run.
  main.emit('prompt.request', { promptId: 'other', kind: 'passphrase', payload })
  await expect.element(question.getByRole('checkbox')).not.toBeChecked()
  await expect.element(question.getByRole('button', { name: 'Cancel run' })).not.toBeInTheDocument()
  await question.getByRole('button', { name: 'Cancel', exact: true }).click()

  await button('Close').click()
  main.emit('prompt.request', { promptId: 'q', kind: 'passphrase', payload: ofRun })
  await question.getByRole('button', { name: 'Cancel run' }).click()
  // One cancel from the first prompt, one from the dialog and one from this prompt, which still
  // reaches the run after Close.
  expect(main.asked('fleet.run.cancel')).toHaveLength(3)
})

test('a macro that started in a hidden pane has its bar, and a failed one shows the reason until it is closed', async () => {
  const { main, open } = await openSnippets({
    'macro.cancel': () => Promise.reject(internalError('GONE', 'It has ended')),
    'macro.continue': () => {},
  })
  await open()
  navigateTo('snippets')
  // step counts from zero, so 1 is shown as "Step 2 of 5".
  const view = { runId: 'm', sessionId: 's1', name: 'Root', step: 1, total: 5, line: 2, pattern: 'password for' }
  main.emit('macro.state', { ...view, state: 'waiting' })
  useUiStore.getState().showTabs()
  await expect.element(page.getByText('Step 2 of 5')).toBeVisible()
  // Has the same run id but another session, so the bar in the pane of s1 has to stay. The next
  // click depends on it.
  main.emit('macro.state', { ...view, sessionId: 'other', state: 'cancelled' })
  await button('Cancel macro').click()
  await expect.element(page.getByText('It has ended')).toBeVisible()
  main.emit('macro.state', { ...view, state: 'held' })
  await expect.element(page.getByText('Macro Root was paused by the lock')).toBeVisible()
  await button('Continue').click()
  expect(main.asked('macro.continue')).toEqual([{ runId: 'm' }])
  main.emit('macro.state', {
    ...view,
    state: 'failed',
    failure: { code: 'timeout', line: 2, pattern: 'x', seconds: 30 },
  })
  // The text takes its line, pattern and seconds from the failure, not from the pattern of the
  // step shown before.
  await expect.element(page.getByRole('alert')).toMatchTextContent('Line 2: “x” did not appear within 30 s')
  await page.getByRole('alert').getByRole('button', { name: 'Close' }).click()
  await expect.element(page.getByRole('alert')).not.toBeInTheDocument()
})
