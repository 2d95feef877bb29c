/*
 * Importing this module registers the hidden field as a pane overlay.
 */
import { registerPaneSlot } from '../../frame/registry.ts'
import { SecretInput } from './SecretInput.tsx'

registerPaneSlot({ id: 'secret-input', slot: 'overlay', order: 30, component: SecretInput })
