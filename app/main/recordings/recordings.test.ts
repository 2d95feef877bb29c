/*
 * Drives a whole main-process container through its IPC calls to test session recordings, session
 * logs and the activity export. Each test calls `start`, which opens a container and adds two
 * helpers: `choose` makes a file in the container's folder the next pick of the save dialog, and
 * `open` opens a local shell and waits until it has printed a word. The tests act through `invoke`
 * and `send`, then check the answers, the events and the files on disk. States that are awkward to
 * reach that way, such as a full disk or a record by another author, are set up on `container`
 * directly.
 */
import { readFileSync, statSync } from 'node:fs'
import { join } from 'node:path'
import { inflateRawSync } from 'node:zlib'
import { expect, test, vi } from 'vitest'
import type { PromptRespondMessage } from '#core-model/connect/prompts'
import { internalError } from '#core-model/errors'
import { newId } from '#core-model/ids'
import type { DevicePolicies } from '#core-model/policy/policy-catalogue'
import { AsciicastParser } from '#core-model/terminal/asciicast'
import { containerForTest, LOCAL_SHELL, type TestOptions } from '../../../test/main/container.ts'
import { eventually } from '../../../test/core/sessions.ts'
import { fakeAccount } from '../../../test/profile/account.ts'
import { base, vaultWith } from '../../../test/profile/records.ts'
import { logIn } from '../../../test/window/recordings.ts'

async function start(options?: TestOptions) {
  const main = await containerForTest(options)
  const choose = async (name: string) => {
    // The pick has to be in place before the dialog is invoked, since nobody is there to answer
    // it.
    main.desktop.picks.push(join(main.dir, name))
    return (await main.invoke('dialog.saveFile', {})).path!
  }
  /** Opens a shell that has printed the word. */
  const open = async (word: string) => {
    const { sessionId } = await main.invoke('session.open', LOCAL_SHELL)
    // The session id is compared because the same event reports on other sessions too.
    await main.until('session.state', (event) => event.sessionId === sessionId && event.state === 'ready')
    const say = async (text: string) => {
      // The empty quotes after the first letter split the word in the typed command: for `before`
      // the shell is sent `echo b""efore`. The terminal's echo of that does not contain `before`,
      // so finding the word proves that the command ran.
      await main.send('session.write', {
        sessionIds: [sessionId],
        data: `echo ${text.slice(0, 1)}""${text.slice(1)}\r`,
      })
      // The pieces are joined before they are decoded, as a word or a character may be split
      // between two events.
      const printed = () => Buffer.concat(main.heard('session.data').map(({ data }) => data)).toString()
      // The search covers all output heard so far, so a test has to pass a word that has not been
      // printed yet.
      await eventually(() => printed().includes(text))
    }
    await say(word)
    return { sessionId, say }
  }
  return { ...main, choose, open }
}

test('a session is recorded and logged, and both can be read, exported and deleted', async () => {
  const { invoke, heard, until, choose, open, container } = await start()
  const { sessionId, say } = await open('before')
  const state = await invoke('session.recording.start', { sessionId, input: false })
  expect(state).toMatchObject({ sessionId, reason: 'session', input: false })
  expect(await until('session.recording')).toEqual({ sessionId, state })
  await say('during')
  const id = state!.recordingId
  // Deleting a recording that is still running has no effect: the list below still has it, marked
  // as live.
  await invoke('recordings.delete', { ids: [id] })
  expect(await invoke('recordings.list')).toMatchObject([{ id, live: true }])
  expect(await invoke('session.recording.stop', { sessionId })).toEqual({ stopped: true })
  expect(heard('session.recording').at(-1)).toEqual({ sessionId, state: null })

  // The range takes in the whole recording, since the text is compared with the full export below.
  // The bytes are raw deflate data without a zlib header, hence `inflateRawSync`.
  const read = await invoke('recordings.read', { id, start: 0, end: 100 })
  const cast = inflateRawSync(read.cast).toString()
  const path = await choose('session.cast')
  expect(await invoke('recordings.export', { id, path })).toEqual({ bytes: Buffer.byteLength(cast) })
  // The mask drops the file type from the mode and keeps the permissions; 0o600 lets only the
  // owner read and write the file.
  expect([readFileSync(path, 'utf8'), statSync(path).mode & 0o777]).toEqual([cast, 0o600])
  // The lookahead fails if `before` occurs anywhere, so output from ahead of the start must not be
  // in the recording. `[^]` also matches line breaks.
  expect(cast).toMatch(/^(?![^]*before)[^]*during/)
  // A chosen path is good for one export, so using it a second time is refused.
  await expect(invoke('recordings.export', { id, path })).rejects.toMatchObject({ code: 'SAVE_PATH_NOT_CHOSEN' })

  await invoke('session.close', { sessionId })
  // The log may be listed only some time after the session has closed, so the list is polled for a
  // first entry.
  const log = await eventually(async () => (await invoke('logs.list', {}))[0])
  await invoke('logs.bookmark', { logId: log.id, bookmarked: true, comment: 'mine' })
  expect(await invoke('logs.list', {})).toMatchObject([
    { bookmarked: true, comment: 'mine', byteLength: log.byteLength },
  ])
  const [text, recording, activity] = [await choose('log.txt'), await choose('log.cast'), await choose('activity.csv')]
  await invoke('logs.export', { logId: log.id, format: 'txt', path: text })
  // Unlike the recording, the log also has what was printed before the recording began. As text,
  // each word fills a line, with no carriage return or escape sequence beside it.
  expect(readFileSync(text, 'utf8')).toMatch(/\nbefore\n[^]*\nduring\n/)
  await invoke('logs.export', { logId: log.id, format: 'cast', path: recording })
  const parser = new AsciicastParser()
  const events = parser.parse(readFileSync(recording, 'utf8'))
  expect(parser.header).toMatchObject({ width: 80, title: 'Local terminal', env: { TERM: 'xterm-256color' } })
  // The data of the events is joined first, because the shell's output may be cut anywhere between
  // them.
  expect(events.map(([, , data]) => data).join('')).toMatch(/[\r\n]during\r/)
  // The largest safe integer, about 9.007e15, lies past the last time that a Date can hold,
  // 8.64e15 ms. The row is exported with an empty time, which is why the pattern below looks for a
  // line that begins with `,connection`.
  const theirs = { hostId: null, protocol: 'ssh', label: 'theirs', connectedAt: Number.MAX_SAFE_INTEGER } as const
  const vault = await container.app.vaults.personal()
  await container.app.store.putItem({ ...base(vault), type: 'connection_history', ...theirs })
  // The three rows are the log, the recording and the connection that was just added.
  expect(await invoke('activity.export', { format: 'csv', path: activity })).toMatchObject({ rows: 3 })
  expect(readFileSync(activity, 'utf8')).toMatch(
    /^at,kind,[^]*,session_log,,Local terminal,"local, \d+ s, \d+ bytes",[^]*,recording,[^]*\n,connection,,theirs,ssh,/,
  )

  await invoke('recordings.delete', { ids: [id] })
  await invoke('logs.delete', { logIds: [log.id] })
  expect([await invoke('recordings.list'), await invoke('logs.list', {})]).toEqual([[], []])
})

test('an error while saving a recording is reported, and a new one can be started', async () => {
  const { invoke, send, container, until, open } = await start()
  const { sessionId } = await open('before')
  const { recordingId } = (await invoke('session.recording.start', { sessionId, input: false }))!
  const full = internalError('SQLITE_FULL', 'database or disk is full')
  // Each mock rejects one call and then falls through to the real store, so the first recording
  // meets a full disk and the second can be saved.
  vi.spyOn(container.app.store.recordings, 'putChunk').mockRejectedValueOnce(full)
  vi.spyOn(container.app.store.recordings, 'delete').mockRejectedValueOnce(full)
  // The numbers with a line feed each come to 108,894 bytes, which gives the recorder plenty to
  // store while it is still running.
  await send('session.write', { sessionIds: [sessionId], data: 'seq 20000\r' })
  const { promptId, kind, payload } = await eventually(() => container.prompts.openPrompts()[0])
  expect(payload).toMatchObject({
    title: 'Recording stopped',
    detail: expect.stringContaining('No space left on the disk'),
  })
  await send('prompt.respond', { promptId, kind, response: { accept: true } } as PromptRespondMessage)
  // Events of the first recording concern the same session, so the wait is for a state with
  // another id. Null states are passed over.
  const { state } = await until('session.recording', (event) =>
    Boolean(event.state && event.state.recordingId !== recordingId),
  )
  expect(state).toMatchObject({ reason: 'session' })
  const { items } = await invoke('notifications.list')
  // Answering the prompt leaves a notification that already counts as read.
  expect(items).toMatchObject([{ title: 'Recording stopped', read: true }])
  // Nothing was saved of the first one.
  await expect.poll(async () => (await invoke('recordings.list')).map(({ id }) => id)).toEqual([state!.recordingId])
})

test('turning off logs for a vault also stops those that are being written', async () => {
  const { invoke, container, open } = await start()
  const { id: vaultId } = await container.app.vaults.personal()
  const { sessionId } = await open('secret')
  // Logging goes off and on again while the shell is open. Being on at the close does not bring
  // the log back: what was being written when it went off stays dropped.
  for (const enabled of [false, true]) await invoke('logs.setVaultLogging', { vaultId, enabled })
  await invoke('session.close', { sessionId })
  // Without this wait, an empty list could merely mean that the log had not been saved yet.
  await container.recordings.live!.settled()
  expect(await invoke('logs.list', {})).toEqual([])
})

test("the exported activity has the person's own logs, whoever has commented on them", async () => {
  const [me, ben] = [newId(), newId()]
  const user = { id: me, email: 'ada@example.com', name: 'Ada', totpEnabled: false }
  const account = fakeAccount({ status: async () => ({ mode: 'account', locked: false, user }) })
  const sync = { account, start() {}, stop() {}, on: () => () => {} }
  const { invoke, container, choose } = await start({ createSync: () => sync })
  const team = vaultWith('edit')
  const { store } = container.app
  await store.upsertVault(team)
  // The two logs cross author and last editor: `mine` is by the signed-in user and was changed by
  // the other member, `theirs` the other way round. An export that went by `updatedBy` would pick
  // the wrong one.
  await store.putItem(logIn(team, 'mine', { authorUserId: me, updatedBy: ben }))
  await store.putItem(logIn(team, 'theirs', { authorUserId: ben, updatedBy: me }))
  const path = await choose('activity.csv')
  await invoke('activity.export', { format: 'csv', path })
  // With the `s` flag the dot crosses line breaks, so the lookahead rules out `theirs` on every
  // row.
  expect(readFileSync(path, 'utf8')).toMatch(/^(?!.*theirs).*,session_log,,mine,/s)
})

test('a team that forbids exports also forbids those of its recordings, even after their host was deleted', async () => {
  const teamId = newId()
  const items = [{ key: 'export.plaintext', value: 'blocked', mode: 'locked' as const }]
  const policies: DevicePolicies = { teams: [{ teamId, teamName: 'Ops', items }], personalOptIn: [] }
  const account = fakeAccount({
    status: async () => ({ mode: 'account', locked: false }),
    devicePolicies: async () => policies,
  })
  const sync = { account, start() {}, stop() {}, on: () => () => {} }
  const { invoke, container, choose, open } = await start({ createSync: () => sync })
  const { sessionId } = await open('word')
  const { recordingId: id } = (await invoke('session.recording.start', { sessionId, input: false }))!
  await invoke('session.recording.stop', { sessionId })
  const { recordings } = container.app.store
  // The new host and vault ids belong to no saved record, so the team id on the recording itself
  // is all that still leads to the policy.
  await recordings.put({ ...(await recordings.get(id))!, hostId: newId(), vaultId: newId(), teamId })
  const path = await choose('session.cast')
  await expect(invoke('recordings.export', { id, path })).rejects.toThrow('Ops blocks exports without encryption')
  // The path may still be written to.
  await invoke('activity.export', { format: 'ndjson', path })
})
