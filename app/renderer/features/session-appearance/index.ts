/*
 * Importing this module registers the panel's host as an overlay.
 */
import { registerOverlay } from '../../frame/registry.ts'
import { SessionAppearanceHost } from './SessionAppearanceHost.tsx'

registerOverlay({ id: 'session-appearance', order: 49, component: SessionAppearanceHost })
