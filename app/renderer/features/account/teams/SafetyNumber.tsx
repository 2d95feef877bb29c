/*
 * Shows a safety number as selectable monospace text that never wraps, or the MISSING placeholder
 * for null and undefined.
 */
import { MISSING } from '../../../format/dates.ts'

export function SafetyNumber({ value }: { value: string | null | undefined }) {
  return <span className="font-mono whitespace-nowrap select-text">{value ?? MISSING}</span>
}
