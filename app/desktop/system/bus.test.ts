/*
 * Runs a real `dbus-daemon` and checks that one `Bus` keeps its subscription and can make calls
 * after the daemon has been replaced by another at the same address.
 */
import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { join } from 'node:path'
import { expect, onTestFinished, test } from 'vitest'
import { run, soon, stop } from '../../../test/desktop/private-desktop.ts'
import { temporaryFolder } from '../../../test/system/folder.ts'
import { Bus } from './bus.ts'

test('calls and signals work again after a restart of the daemon', async () => {
  const address = `unix:path=${join(temporaryFolder(), 'bus')}`
  const startDaemon = async () => {
    const daemon = spawn('dbus-daemon', ['--session', '--nofork', `--address=${address}`, '--print-address'])
    onTestFinished(() => stop(daemon))
    // The daemon prints its address once it is ready, so the first output means that clients can
    // connect.
    await once(daemon.stdout, 'data')
    return daemon
  }
  const daemon = await startDaemon()
  const bus = new Bus(address)
  onTestFinished(() => bus.dispose())
  const heard: string[] = []
  await bus.listen({ interface: 'test.Clock', member: 'Strike' }, (hour: string) => heard.push(hour))
  const strike = (hour: string) => run('dbus-send', `--bus=${address}`, '/', 'test.Clock.Strike', `string:${hour}`)
  await strike('one')
  await soon(() => heard).toEqual(['one'])

  await stop(daemon)
  await startDaemon()
  // A signal sent before the `Bus` has subscribed again is lost, so each attempt strikes anew
  // until one is heard.
  await soon(async () => (await strike('two')) === '' && heard.at(-1)).toBe('two')
  const names = { destination: 'org.freedesktop.DBus', path: '/', interface: 'org.freedesktop.DBus', member: 'GetId' }
  expect(await bus.call(names)).toEqual([expect.any(String)])
})
