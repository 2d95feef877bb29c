/*
 * Builds menu items as plain objects, turning isEnabled into the disabled flag that menus read.
 */
import type { ActionEntry, MenuSeparator } from '../../kit/layers/menu-entries.ts'

export const entry = (id: string, label: string, onSelect: () => unknown, isEnabled = true): ActionEntry => ({
  id,
  label,
  onSelect,
  disabled: !isEnabled,
})

export const separator = (id: string): MenuSeparator => ({ id, type: 'separator' })
