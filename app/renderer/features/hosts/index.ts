import { registerNav } from '../../frame/registry.ts'
import { HostsIcon } from '../../kit/icons.tsx'
import { HostsScreen } from './screen/HostsScreen.tsx'

// Not lazily: it is the screen that a window opens on.
registerNav({ id: 'hosts', titleKey: 'common:nav.hosts', order: 10, icon: HostsIcon, component: HostsScreen })
