/*
 * Checks, with a clock set by hand, which touch notices are given for a connection that is still
 * logging in.
 */
import { expect, onTestFinished, test } from 'vitest'
import { eventually, openRequest, startSessions } from '../../../test/core/sessions.ts'
import { startSshServer } from '../../../test/servers/sshd.ts'
import { TouchNotices } from './touch-notices.ts'

test('a touch notice names the session that is logging in, and is not repeated for five seconds', async () => {
  const server = await startSshServer()
  onTestFinished(() => server.stop())
  const { sessions, deps, prompts, addHost } = await startSessions()
  const { id: hostId, config } = await addHost(server)
  const asked: string[] = []
  // Never answers, which keeps the login waiting at the host key question, and records the
  // connection's id for the touch below.
  prompts.answers['hostkey-new'] = ({ connId }) => new Promise(() => void asked.push(connId))
  const sessionId = sessions.start(openRequest({ hostId }))
  const touch = { connId: (await eventually(() => asked[0]))!, hop: 0, keyRef: config.keyId! }

  let now = 0
  const notices = new TouchNotices(sessions, { ...deps, clock: () => now })
  const told = []
  // The loop sets the variable that the clock reads. At 6000 the notice from 0 is over 5000 ms old
  // and forgotten.
  for (now of [0, 3000, 6000]) told.push(await notices.touchNotice(touch))
  const notice = { ...touch, sessionId, keyLabel: 'key' }
  expect(told).toEqual([notice, null, notice])
})
