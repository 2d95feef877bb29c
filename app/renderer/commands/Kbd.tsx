/*
 * Shows an accelerator as key caps for the given platform, kept on one line.
 */
import { KeyCaps } from '../kit/display/Shortcut.tsx'
import { keyCaps } from './accelerators.ts'

export function Kbd({ accelerator, platform }: { accelerator: string; platform: string }) {
  return (
    <span className="shrink-0 whitespace-nowrap">
      <KeyCaps caps={keyCaps(accelerator, platform)} />
    </span>
  )
}
