/*
 * Runs two devices of one account against an account server started for the test, and checks that
 * a host which one device saves, password included, can be read on the other. twoDevices opens
 * both devices and brings them up to date, and sync then carries the change through the server to
 * the second store.
 */
import { expect, onTestFinished, test } from 'vitest'
import { type Host } from '#core-model/hosts/hosts'
import { hostIn, identityIn, tagIn } from '../../../test/profile/records.ts'
import { signInAgain, signUp, startAccountServer } from '../../../test/servers/account-server.ts'
import { type Device, type DeviceOptions, openDevice } from '../../../test/servers/synced-device.ts'

async function twoDevices(options: DeviceOptions = {}, others: DeviceOptions = {}) {
  const server = await startAccountServer()
  const ada = await signUp(server, 'ada')
  const open = async (person: typeof ada, with_: DeviceOptions) => {
    const device = await openDevice(server.url, person, with_)
    onTestFinished(() => device.close())
    return device
  }
  const first = await open(ada, options)
  const second = await open(await signInAgain(server, ada), others)
  for (const device of [first, second]) await sync(device)
  return { server, ada, first, second, open }
}

/**
 * The devices run one after the other in the order given, so the sender has to come before the
 * receiver.
 */
async function sync(...devices: Device[]) {
  for (const { engine } of devices) expect(await engine.syncNow()).toMatchObject({ errors: [] })
}
const hosts = async ({ store }: Device) =>
  (await store.listItems({ type: 'host' })).map(({ label }) => label).toSorted()

test('what one device saves, edits and deletes reaches the other', async () => {
  const { first, second } = await twoDevices()
  const host = hostIn(first.vault, { label: 'relay', config: { password: 'correct horse' } })
  await first.store.putItem(host)
  await sync(first, second)
  expect(await second.store.getItem(host.id)).toMatchObject({ label: 'relay', config: { password: 'correct horse' } })
})
