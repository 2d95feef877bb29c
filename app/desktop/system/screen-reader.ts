import type { Dispose } from '../desktop-shell.ts'
import { Bus } from './bus.ts'

const STATUS = { destination: 'org.a11y.Bus', path: '/org/a11y/bus' }
const REGISTRY = 'org.a11y.atspi.Registry'
/** If nothing has started the service, there is no screen reader either. */
const NO_AUTO_START = 2
/** Magnifiers and screen keyboards also follow the focus, the cursor and the text, but no checkboxes. */
const READER_EVENT = 'Object:StateChanged:Checked'

/**
 * Reports a screen reader that runs or is started later: a program that listens to checkboxes. The desktop's switch for
 * its screen reader stays off for one that was started by hand. The switch for accessibility stays on after any has run; if
 * it is off, the browser does not speak to one that comes later either.
 */
export async function watchScreenReader(session: Bus, tell: () => void): Promise<Dispose> {
  const isEnabled = {
    ...STATUS,
    interface: 'org.freedesktop.DBus.Properties',
    member: 'Get',
    signature: 'ss',
    body: ['org.a11y.Status', 'IsEnabled'],
    flags: NO_AUTO_START,
  }
  const [{ value }] = await session.call<[{ value: boolean }]>(isEnabled)
  if (!value) return () => {}
  const [address] = await session.call<[string]>({ ...STATUS, interface: STATUS.destination, member: 'GetAddress' })
  const bus = new Bus(address)
  const hear = (event: string) => event === READER_EVENT && tell()
  await bus.listen({ interface: REGISTRY, member: 'EventListenerRegistered' }, (_program, event: string) => hear(event))
  const getListeners = {
    destination: REGISTRY,
    path: '/org/a11y/atspi/registry',
    interface: REGISTRY,
    member: 'GetRegisteredEvents',
  }
  const [listeners] = await bus.call<[[program: string, event: string][]]>(getListeners)
  for (const [, event] of listeners) hear(event)
  return () => bus.dispose()
}
