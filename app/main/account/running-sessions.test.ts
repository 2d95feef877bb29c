/*
 * Tests that a local shell keeps running, and keeps being recorded, while the account around it
 * changes through a sign-up or a reset. openShell types words into the shell and waits for their
 * output; after the close, traces reads the log and the command history from the personal vault
 * that the device has by then.
 */
import { expect, test } from 'vitest'
import { eventually } from '../../../test/core/sessions.ts'
import { computer, credentials, PASSWORD, sync, twoDevices } from '../../../test/main/accounts.ts'
import { LOCAL_SHELL, type TestContainer } from '../../../test/main/container.ts'
import { startAccountServer } from '../../../test/servers/account-server.ts'

async function openShell(device: TestContainer) {
  const { sessionId } = await device.invoke('session.open', LOCAL_SHELL)
  await device.until('session.state', ({ state }) => state === 'ready')
  // Joins all that the device has heard so far, without looking at the session, so a test should
  // have one shell open per device.
  const text = () => Buffer.concat(device.heard('session.data').map(({ data }) => data)).toString()
  return {
    run: async (word: string) => {
      await device.send('session.write', { sessionIds: [sessionId], data: `echo ${word}\r` })
      // The word has to follow a line break. The terminal also echoes the typed 'echo early', but
      // there the word follows a space and does not count as output.
      await eventually(() => new RegExp(`[\\r\\n]${word}`).test(text()))
    },
    close: () => device.invoke('session.close', { sessionId }),
  }
}

/** What the session has left in the person's vault. */
async function traces({ container, invoke }: TestContainer) {
  const { entities, vaults } = container.app
  const { id } = await vaults.personal()
  // The log is complete only when the session has ended, so this waits until there is at least one
  // log and none is live. The last operand makes eventually return the logs themselves.
  const logs = await eventually(async () => {
    const saved = await invoke('logs.list', { vaultId: id })
    return saved.length > 0 && saved.every(({ live }) => !live) && saved
  })
  const { events } = await invoke('logs.read', { logId: logs[0]!.id })
  // Events other than 'o' add an empty buffer, so the result holds output only.
  const output = Buffer.concat(events.map(([, kind, data]) => Buffer.from(kind === 'o' ? data : '', 'base64')))
  const commands = (await entities.list('command_history', id)).map(({ command }) => command)
  // Shells switch bracketed paste on and off around the prompt. Without these sequences, a word
  // directly follows its line break, as the tests expect.
  return { output: output.toString().replaceAll(/\x1b\[\?2004[hl]/g, ''), commands: commands.toSorted() }
}

test('a session that runs through a sign-up and a reset keeps its log and its history', async () => {
  const { url } = await startAccountServer()
  const device = await computer('first').start()
  const shell = await openShell(device)
  await shell.run('early')
  await device.invoke('account.signup', { ...credentials(url), name: 'Ada' })
  await shell.run('signed')
  await device.invoke('account.reset', { confirm: 'DELETE' })
  await shell.run('reset')
  await shell.close()
  const { output, commands } = await traces(device)
  expect(output).toMatch(/[\r\n]early[^]*[\r\n]signed[^]*[\r\n]reset/)
  // The log spans the whole session, but the history in the new vault starts after the reset, so
  // 'early' and 'signed' are not in it.
  expect(commands).toEqual(['echo reset'])
})

test('a session goes on in the new vault when its account is reset on another device', async () => {
  const { first, second } = await twoDevices()
  const shell = await openShell(second)
  await first.invoke('account.reset', { confirm: 'DELETE' })
  // The reset on the first device reaches the second one as a changed password. It has to unlock
  // before it can sync into the new vault.
  expect(await second.invoke('sync.now')).toMatchObject({ errors: ['PASSWORD_CHANGED'] })
  await second.invoke('account.unlock', { password: PASSWORD })
  await sync(second)
  await shell.run('after')
  await shell.close()
  const { output, commands } = await traces(second)
  expect(output).toMatch(/[\r\n]after/)
  expect(commands).toEqual(['echo after'])
})
