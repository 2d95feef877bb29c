/*
 * Importing this module registers both halves: the addon that handles status and keys, and the
 * popup component.
 */
import { registerPaneSlot } from '../../frame/registry.ts'
import { registerTerminalAddon } from '../../workspace/runtime/addons.ts'
import { PasswordOffer, savedPasswordAddon } from './PasswordOffer.tsx'

registerTerminalAddon(savedPasswordAddon)
registerPaneSlot({ id: 'saved-password', slot: 'overlay', order: 20, component: PasswordOffer })
