/*
 * Ties one device discovery to a profile: its states go to the windows, and a lock or the closing
 * of the services resets it.
 */
import { DeviceDiscovery } from '#sessions/discovery'
import type { ProfileContext } from '../context/context.ts'

export function createDiscovery(context: ProfileContext): DeviceDiscovery {
  const discovery = new DeviceDiscovery(() => context.core())
  discovery.onChange((state) => context.options.events.emit('discovery.state', state))
  context.on('locked', () => discovery.reset())
  context.onClose('services', () => discovery.reset())
  return discovery
}
