import { create } from 'zustand'
import { readStored, writeStored } from '../state/storage.ts'

const SCALE_KEY = 'velmarch.ui.scale'

export const UI_SCALES = ['compact', 'default', 'large'] as const
export type UiScale = (typeof UI_SCALES)[number]

/** The root font size, on which every size of the interface depends. The style sheet has the same numbers. */
export const UI_SCALE_ROOT_PX: Readonly<Record<UiScale, number>> = { compact: 15, default: 16, large: 18 }

export const readUiScale = (): UiScale => readStored(SCALE_KEY, UI_SCALES) ?? 'default'

const useScale = create(() => ({ scale: readUiScale() }))

export const currentUiScale = (): UiScale => useScale.getState().scale
export const useUiScale = (): UiScale => useScale(({ scale }) => scale)
export const subscribeUiScale = (listener: () => void): (() => void) => useScale.subscribe(listener)

export function applyUiScale(scale: UiScale, root = document.documentElement): void {
  if (scale === 'default') delete root.dataset['uiScale']
  else root.dataset['uiScale'] = scale
}

export function setUiScale(scale: UiScale): void {
  writeStored(SCALE_KEY, scale)
  adopt(scale)
}

/** The scale applies to the whole computer, so this window follows changes from other windows. */
export function followUiScale(): () => void {
  const onStored = ({ key }: StorageEvent) => key === SCALE_KEY && adopt(readUiScale())
  addEventListener('storage', onStored)
  return () => removeEventListener('storage', onStored)
}

function adopt(scale: UiScale): void {
  applyUiScale(scale)
  useScale.setState({ scale })
}
