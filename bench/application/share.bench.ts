// The time from a guest's key press in a shared terminal to its echo in the guest's window, through two applications
// and the relay.
import { mkdtempSync } from 'node:fs'
import { loadavg, tmpdir } from 'node:os'
import { join } from 'node:path'
import { setTimeout as delay } from 'node:timers/promises'
import type { ShareStateView } from '#contract/ipc/views/share'
import { invokeIn, startApplication } from '../../test/application/application.ts'
import buildPage from '../../test/application/build-page.ts'
import { startAccountServerProcess } from '../../test/servers/account-server-process.ts'

const KEYS = 200
const BAR_MS = 30

interface Bridge {
  on(event: string, listener: () => void): () => void
}

buildPage()
const server = await startAccountServerProcess(mkdtempSync(join(tmpdir(), 'velmarch-')))
const [host, guest] = await Promise.all([startApplication(), startApplication()])
for (const [{ page }, name] of [
  [host, 'ada'],
  [guest, 'bob'],
] as const)
  await invokeIn(page, 'account.signup', {
    serverUrl: server.url,
    email: `${name}@example.com`,
    name,
    password: 'correct horse battery',
  })

const local = { target: { local: {} }, protocol: 'local', paneId: 'shared', cols: 80, rows: 24 } as const
const { sessionId } = await invokeIn(host.page, 'session.open', local)
const { shareId, inviteUrl } = await invokeIn(host.page, 'share.start', { sessionId, readOnly: false })
const { page } = guest
await page.getByTestId('sidebar').getByRole('button', { name: 'Sessions' }).click()
await page.getByRole('button', { name: 'Join a shared session' }).click()
await page.getByRole('textbox', { name: 'Invite link' }).fill(inviteUrl)
await page.keyboard.press('Enter')

/**
 * Asks the host every 50 ms until a share passes the test, and has no time limit of its own. The
 * test may return any value, as only its truthiness counts: a missing or empty waiting list means
 * another turn.
 */
async function shared(isReady: (share: ShareStateView) => unknown): Promise<ShareStateView> {
  for (;;) {
    const share = (await invokeIn(host.page, 'share.list')).find(isReady)
    if (share) return share
    await delay(50)
  }
}
/**
 * The host learns the guest's id only from the waiting list, so this must follow the guest's
 * request to join.
 */
const { userId } = (await shared(({ waiting }) => waiting?.length)).waiting![0]!
await invokeIn(host.page, 'share.admit', { shareId, userId })
// Control is granted only once the host lists a participant, not as soon as the admission call
// returns.
await shared(({ participants }) => participants.length)
await invokeIn(host.page, 'share.grantControl', { shareId, userId })
await page.getByText('You have control').waitFor()

/** The page measures the time itself, from the moment at which the browser got the key. */
const watch = await page.evaluateHandle(() => {
  // Each key press replaces the promise inside this object. The handle stays the same, so one
  // handle serves all the keys.
  const watch = { echoed: Promise.resolve(0) }
  // Does nothing until the first key, so earlier output is ignored. After a key, the first output
  // of any kind settles its promise and later output has no effect. The shell must therefore print
  // nothing but echoes, and each key must wait for the one before.
  let onOutput = () => {}
  ;(globalThis as unknown as { velmarch: Bridge }).velmarch.on('share.output', () => onOutput())
  addEventListener(
    'keydown',
    ({ timeStamp }) =>
      (watch.echoed = new Promise((resolve) => (onOutput = () => resolve(performance.now() - timeStamp)))),
    { capture: true },
  )
  return watch
})
const times: number[] = []
while (times.length < KEYS) {
  // A pause of 20 to 37 ms, so that the keys do not follow a fixed rhythm.
  await delay(20 + Math.random() * 17)
  await page.keyboard.press('x')
  times.push(await watch.evaluate(({ echoed }) => echoed))
}
// Without the comparison, numbers would be sorted as text, with 10 before 9. Of 200 sorted times,
// the 99th percentile is the one at index 198, the second largest.
times.sort((a, b) => a - b)
const at = (share: number) => times[Math.floor(KEYS * share)]!.toFixed(1)
console.log(
  `load ${loadavg()[0]!.toFixed(1)}: median ${at(0.5)} ms, 99th percentile ${at(0.99)} ms (bar: ${BAR_MS} ms)`,
)

// Both applications end before the account server that they use.
await Promise.all([host.end(), guest.end()])
await server.stop()
