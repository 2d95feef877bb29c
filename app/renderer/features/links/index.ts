/*
 * Registers the overlays for links and for command-line requests when imported.
 */
import { registerOverlay } from '../../frame/registry.ts'
import { CliOpenHosts, OpenLinkHost } from './LaunchRequests.tsx'

registerOverlay({ id: 'open-link', order: 70, component: OpenLinkHost })
registerOverlay({ id: 'cli-open', order: 71, component: CliOpenHosts })
