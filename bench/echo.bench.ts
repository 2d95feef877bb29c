// From a key press in the window to its echo on the screen, over SSH, and from start to the first paint.
// The peer is the `ssh` program in a terminal without a screen.
import { spawn } from '@lydell/node-pty'
import { startApplication } from '../test/application.ts'
import buildPage from '../test/build-page.ts'
import { startSshServer } from '../test/sshd.ts'
import { logIn } from '../test/window-steps.ts'

const KEYS = 200
const LOAD = 'yes "a line of output that keeps everybody busy" | head -c 20000000'
const server = await startSshServer()
const address = `${server.username}@${server.host}`

buildPage()
const application = await startApplication()
const { page } = application
await page.getByLabel('Address').waitFor()
console.log(`start to a usable window  ${Date.now() - application.startedAt} ms (bar: 1500)`)

await logIn(page, server)

/** The page takes the time itself: from the key's event to the frame after its letter stands in the terminal. */
async function inWindow(): Promise<number[]> {
  const watch = await page.evaluateHandle(() => {
    const rows = document.querySelector('.xterm-rows')!
    const letters = () => rows.textContent.split('x').length
    const watch = { echoed: Promise.resolve(0) }
    addEventListener('keydown', () => (watch.echoed = echo(performance.now(), letters())), { capture: true })
    const echo = (pressed: number, before: number) =>
      new Promise<number>((resolve) => {
        new MutationObserver((_, observer) => {
          if (letters() === before) return
          observer.disconnect()
          resolve(performance.now() - pressed)
        }).observe(rows, { childList: true, subtree: true })
      })
    return watch
  })
  const times: number[] = []
  for (let at = 0; at < KEYS; at++) {
    await page.keyboard.press('x')
    times.push(await watch.evaluate(({ echoed }) => echoed))
    await page.waitForTimeout(20)
  }
  return times
}

async function inPeer(): Promise<number[]> {
  const options = ['-o', 'StrictHostKeyChecking=no', '-o', 'UserKnownHostsFile=/dev/null', '-o', 'LogLevel=ERROR']
  const peer = spawn(
    'ssh',
    [...options, '-i', `${server.folder}/login_ed25519`, '-p', String(server.port), address],
    {},
  )
  let heard = () => {}
  peer.onData((data) => data.includes('x') && heard())
  await new Promise((resolve) => setTimeout(resolve, 2000))
  const times: number[] = []
  for (let at = 0; at < KEYS; at++) {
    const echo = new Promise<void>((resolve) => (heard = resolve))
    const pressed = performance.now()
    peer.write('x')
    await echo
    times.push(performance.now() - pressed)
    await new Promise((resolve) => setTimeout(resolve, 20))
  }
  peer.kill()
  return times
}

function report(name: string, times: number[]): void {
  const sorted = times.toSorted((a, b) => a - b)
  const at = (share: number) => sorted[Math.floor(sorted.length * share)]?.toFixed(1)
  console.log(`${name.padEnd(25)} median ${at(0.5)} ms, 99th percentile ${at(0.99)} ms (${times.length} keys)`)
}

report('window, idle', await inWindow())
report('ssh, idle', await inPeer())

// Another terminal of the same machine floods its own window meanwhile.
const flood = spawn('sh', ['-c', `while :; do ${LOAD}; done`], {})
flood.onData(() => {})
report('window, busy machine', await inWindow())
report('ssh, busy machine', await inPeer())
flood.kill()
await application.end()
await server.stop()
