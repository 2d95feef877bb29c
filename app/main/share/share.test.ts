/*
 * Tests shared terminal sessions from end to end, with two computers that have an account each on
 * one test server. `shareShell` goes as far as the guest waiting to be let in, and its `letIn`
 * admits the guest and waits until the host counts one participant. The tests then steer both
 * sides through IPC calls and follow the `share.state` and `share.output` events. Since these pass
 * through a server, results are polled for, and the newest state is read with `at(-1)` where an
 * older one would match too.
 */
import { expect, test } from 'vitest'
import { fromUtf8, toB64, utf8 } from '#core-model/bytes'
import { ShareFrameReceiver, ShareFrameSender } from '#crypto/share-frame'
import { parseShareInviteUrl } from '#crypto/share-invite'
import { createSodiumProvider } from '#crypto/sodium'
import { computer, credentials } from '../../../test/main/accounts.ts'
import { LOCAL_SHELL, type TestContainer } from '../../../test/main/container.ts'
import { startAccountServer } from '../../../test/servers/account-server.ts'

/** Ada shares a local shell, and Bob waits to be let in. */
async function shareShell(readOnly = false) {
  const { url, restart } = await startAccountServer()
  const [host, guest] = await Promise.all([computer('ada').start(), computer('bob').start()])
  await host.invoke('account.signup', { ...credentials(url, 'ada'), name: 'Ada' })
  await guest.invoke('account.signup', { ...credentials(url, 'bob'), name: 'Bob' })
  const { sessionId } = await host.invoke('session.open', LOCAL_SHELL)
  await host.until('session.state', ({ state }) => state === 'ready')
  const type = (data: string) => host.send('session.write', { sessionIds: [sessionId], data })

  const { shareId, inviteUrl } = await host.invoke('share.start', { sessionId, readOnly })
  const joined = await guest.invoke('share.join', { inviteUrl })
  // Joining only puts the guest on the host's waiting list, which is also where the host learns
  // the user id that it needs for `share.admit`.
  const { waiting } = await host.until('share.state', (share) => share.waiting?.length === 1)
  const letIn = async () => {
    await host.invoke('share.admit', { shareId, userId: waiting![0]!.userId })
    await host.until('share.state', ({ participants }) => participants.length === 1)
  }
  return { restart, host, guest, sessionId, type, shareId, inviteUrl, joined, bob: waiting![0]!, letIn }
}

const shown = (main: TestContainer) =>
  main
    .heard('share.output')
    .map(({ data }) => fromUtf8(data))
    .join('')

test('an admitted guest watches, types only with control and while the owner has not locked, and leaves the original size behind', async () => {
  const { host, guest, sessionId, type, shareId, joined, bob, letIn } = await shareShell()
  // Each side names the share by the id that its own call returned: `joined.shareId` for the
  // guest, `shareId` for the host.
  const write = (data: string) => guest.invoke('share.write', { shareId: joined.shareId, data })
  const size = () => host.container.liveSessions?.session(sessionId).size
  expect(bob).toMatchObject({ name: 'Bob', email: 'bob@example.com' })
  await letIn()
  // The quote inside the word keeps `secret` out of the terminal's echo of the command, so it can
  // only come from the command's output.
  await type('echo se"cret"\r')
  await expect.poll(() => shown(guest)).toContain('secret')
  await guest.until('share.state', (share) => share.size?.cols === 80)
  // Being admitted gives no right to type. The input is turned down with an answer, not with an
  // error.
  expect(await write('echo no\r')).toEqual({ accepted: false })

  await guest.invoke('share.requestControl', { shareId: joined.shareId })
  expect(await host.until('share.controlRequest')).toEqual({ shareId, userId: bob.userId, name: 'Bob' })
  await host.invoke('share.grantControl', { shareId, userId: bob.userId })
  await guest.until('share.state', ({ hasControl }) => hasControl)
  await guest.invoke('share.resize', { shareId: joined.shareId, cols: 132, rows: 40 })
  // `stty size` prints rows before columns, so the guest's 132 by 40 must show up as `40 132`.
  // This proves that the resize reached the host's shell.
  expect(await write('stty size; echo by"guest"\r')).toEqual({ accepted: true })
  await expect.poll(() => shown(guest)).toMatch(/40 132[^]*byguest/)

  await host.invoke('share.releaseControl', { shareId })
  await expect.poll(size).toMatchObject({ cols: 80, rows: 24 })
  // States from before the grant also had no control, so only the newest one tells that it was
  // taken away.
  await expect.poll(() => guest.heard('share.state').at(-1)?.hasControl).toBe(false)
  expect(await write('echo no\r')).toEqual({ accepted: false })

  await host.invoke('share.grantControl', { shareId, userId: bob.userId })
  await expect.poll(() => guest.heard('share.state').at(-1)?.hasControl).toBe(true)
  await host.container.app.lock.setPin('123456')
  // Locking the host takes control away from the guest. Unlocking does not give it back: below,
  // `hostLocked` returns to false and `hasControl` stays false.
  host.container.app.lock.lockNow()
  const last = () => guest.heard('share.state').at(-1)
  await expect.poll(last).toMatchObject({ hasControl: false, hostLocked: true })
  await host.invoke('lock.unlock', { pin: '123456' })
  await expect.poll(last).toMatchObject({ hasControl: false, hostLocked: false })
  await host.invoke('session.close', { sessionId })
  await guest.until('share.state', ({ ended }) => ended)
  expect(await guest.invoke('share.list')).toEqual([])
})

test('a guest gets the output that it missed while locked after the unlock, and leaves with its window', async () => {
  const { host, guest, type, shareId, inviteUrl, letIn } = await shareShell(true)
  await letIn()
  await guest.until('share.state', ({ readOnly }) => readOnly === true)
  const { lock } = guest.container.app
  await lock.setPin('123456')
  lock.lockNow()
  await type('echo un"der"\r')
  // Waits for the word at the host, so that the shell has surely printed it before the guest is
  // checked for it.
  await host.until('session.data', ({ data }) => fromUtf8(data).includes('under'))
  await type('echo af"ter"\r')
  expect(shown(guest)).not.toContain('under')
  await guest.invoke('lock.unlock', { pin: '123456' })
  // The output held back during the lock arrives in its original order.
  await expect.poll(() => shown(guest)).toMatch(/under[^]*after/)

  await guest.openWindow()
  // Closing the window is all the guest does to leave; no call to leave is made. The host must
  // lose its participant and the guest its share.
  guest.window.frame.close()
  await expect.poll(() => host.heard('share.state').at(-1)?.participants).toEqual([])
  expect(guest.container.shares.list()).toEqual([])

  // Stopping the share also ends its invitation, so the same link no longer lets anyone join.
  await host.invoke('share.stop', { shareId })
  await expect(guest.invoke('share.join', { inviteUrl })).rejects.toThrow('This shared session has ended or expired')
})

test('a guest whose connection breaks is not told that the host has ended the session', async () => {
  const { restart, guest, letIn } = await shareShell()
  await letIn()
  // Restarting the server cuts the connection while the host's share has not been stopped. `lost`
  // tells this end apart from one that the host brought about.
  await restart()
  expect(await guest.until('share.state', ({ ended }) => ended)).toMatchObject({ lost: true })
})

test('a guest without control cannot type, whatever identity or order its messages claim', async () => {
  const { host, guest, type, shareId, inviteUrl, bob, letIn } = await shareShell()
  await letIn()
  const server = guest.container.app.sync!.relay!
  const { sessionId, shareKey, hostUserId } = parseShareInviteUrl(inviteUrl)
  const crypto = await createSodiumProvider()
  // A second connection to the same relay session, opened with the guest's account. Together with
  // the key from the invitation it lets the test send frames of its own making, past the checks of
  // `share.write`.
  const socket = await server.openRelay(sessionId)
  const receiver = new ShareFrameReceiver(crypto, shareKey, sessionId)
  // The grants seen on the relay, oldest first: one to begin with, a second after control is
  // given, a third after it is released and a fourth after it is given again.
  const grants: string[] = []
  socket.listen({
    onMessage(text) {
      const message = JSON.parse(text)
      const { grant } = message.t === 'frame' ? receiver.open(message) : {}
      if (grant) grants.push(grant)
    },
    onClose() {},
  })
  const own = new ShareFrameSender(crypto, shareKey, sessionId, bob.userId)
  const say = (text: string, grant: string, sender = own) =>
    socket.send(JSON.stringify(sender.seal({ kind: 'input', bytes: toB64(utf8(text)), grant })))
  await expect.poll(() => grants).toHaveLength(1)

  say('echo fo"ul" one\r', grants[0]!)
  // Everyone with the invitation has the share key, so the guest can seal a frame under the host's
  // user id. The claimed id must not let the input through.
  say('echo fo"ul" two\r', grants[0]!, new ShareFrameSender(crypto, shareKey, sessionId, hostUserId))
  await host.invoke('share.grantControl', { shareId, userId: bob.userId })
  await expect.poll(() => grants).toHaveLength(2)
  // The guest has control by now, but this frame carries the grant from before, so it must still
  // be refused. The next one differs only in its grant and text.
  say('echo fo"ul" three\r', grants[0]!)
  say('echo fi"ne"\r', grants[1]!)
  await expect.poll(() => shown(guest)).toContain('fine')
  // Input that is typed while control changes leaves a gap in the numbering, and the guest's later input still arrives.
  await host.invoke('share.releaseControl', { shareId })
  // This grant was good until the release just above.
  say('echo fo"ul" four\r', grants[1]!)
  await host.invoke('share.grantControl', { shareId, userId: bob.userId })
  await expect.poll(() => grants).toHaveLength(4)
  say('echo ag"ain"\r', grants[3]!)
  await expect.poll(() => shown(guest)).toContain('again')
  // The host types last, so once `theend` is shown, output of the earlier refused lines would have
  // arrived too. Only then does the absence of `foul` mean something.
  await type('echo the"end"\r')
  await expect.poll(() => shown(guest)).toContain('theend')
  expect(shown(guest)).not.toContain('foul')
})

test('a share ends when the tab of its terminal closes, even if the shell had already exited', async () => {
  const { url } = await startAccountServer()
  const host = await computer('ada').start()
  await host.invoke('account.signup', { ...credentials(url, 'ada'), name: 'Ada' })
  const { sessionId } = await host.invoke('session.open', LOCAL_SHELL)
  await host.until('session.state', ({ state }) => state === 'ready')
  await host.send('session.write', { sessionIds: [sessionId], data: 'exit\r' })
  await host.until('session.state', ({ state }) => state === 'closed')
  // The shell has exited, yet its session can still be shared, as it remains until
  // `session.close`.
  await host.invoke('share.start', { sessionId })
  await host.invoke('session.close', { sessionId })
  await host.until('share.state', ({ ended }) => ended)
  // The tab may also close while the share is starting.
  const { sessionId: next } = await host.invoke('session.open', LOCAL_SHELL)
  // Either call may win, and the start may well fail, so the results are ignored. What counts is
  // that no share is left over.
  await Promise.allSettled([
    host.invoke('share.start', { sessionId: next }),
    host.invoke('session.close', { sessionId: next }),
  ])
  await expect.poll(() => host.container.shares.list()).toEqual([])
})
