/*
 * Importing this module registers two account overlays as a side effect, the banner with order 40
 * and the dialog with order 50.
 */
import { registerOverlay } from '../../frame/registry.ts'
import { HeldDeletionsDialog } from './sync/HeldDeletionsDialog.tsx'
import { LeakedPasswordBanner } from './security/LeakedPasswordBanner.tsx'

registerOverlay({ id: 'leaked-password', order: 40, component: LeakedPasswordBanner })
registerOverlay({ id: 'held-deletions', order: 50, component: HeldDeletionsDialog })
