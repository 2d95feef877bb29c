import type { Bus } from './bus.ts'

const SERVICE = 'org.a11y.Bus'
/** If nothing has started the service, there is no screen reader either. */
const NO_AUTO_START = 2

export async function hasScreenReader(bus: Bus): Promise<boolean> {
  const property = { interface: 'org.freedesktop.DBus.Properties', member: 'Get', signature: 'ss' }
  const call = { destination: SERVICE, path: '/org/a11y/bus', ...property, flags: NO_AUTO_START }
  return bus.call<[{ value: boolean }]>({ ...call, body: ['org.a11y.Status', 'ScreenReaderEnabled'] }).then(
    ([{ value }]) => value,
    () => false,
  )
}
