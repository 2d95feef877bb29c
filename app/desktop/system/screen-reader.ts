import type { Bus } from './bus.ts'

const SERVICE = 'org.a11y.Bus'
/** If nothing has started the service, there is no screen reader either. */
const NO_AUTO_START = 2

export async function hasScreenReader(bus: Bus): Promise<boolean> {
  const call = {
    destination: SERVICE,
    path: '/org/a11y/bus',
    interface: 'org.freedesktop.DBus.Properties',
    member: 'Get',
    signature: 'ss',
    body: ['org.a11y.Status', 'ScreenReaderEnabled'],
    flags: NO_AUTO_START,
  }
  return bus.call<[{ value: boolean }]>(call).then(
    ([{ value }]) => value,
    () => false,
  )
}
