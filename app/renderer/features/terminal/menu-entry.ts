import type { ActionEntry, MenuSeparator } from '../../kit/layers/menu-entries.ts'

/** Runs after the menu has restored the focus, so that the action can move it. */
export const entry = (id: string, label: string, onSelect: () => unknown, isEnabled = true): ActionEntry => ({
  id,
  label,
  onSelect,
  disabled: !isEnabled,
  movesFocus: true,
})

export const separator = (id: string): MenuSeparator => ({ id, type: 'separator' })
