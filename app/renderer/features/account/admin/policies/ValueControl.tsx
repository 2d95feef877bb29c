/*
 * Picks the input that fits the kind of value a policy takes. Switches write the draft's `on`
 * field, while choices, numbers and versions all write `text`. Each control reports just the field
 * it owns, and the caller merges that into the full draft. Nothing is validated here, so a draft
 * can hold unfinished text while the person types.
 */
import { useTranslation } from 'react-i18next'
import { Input } from '../../../../kit/controls/Input.tsx'
import { NumberField } from '../../../../kit/controls/NumberField.tsx'
import { Select } from '../../../../kit/controls/Select.tsx'
import { Switch } from '../../../../kit/controls/Switch.tsx'
import type { PolicyDraft } from './policy-draft.ts'
import type { PolicyEntry } from './policy-keys.ts'

export interface ValueControlProps {
  entry: PolicyEntry
  draft: PolicyDraft
  disabled: boolean
  /**
   * Receives only the changed field, such as `{ on: true }` or `{ text: '14' }`. A caller that
   * stored it as the whole draft would lose the mode and the reason.
   */
  onChange: (change: Partial<PolicyDraft>) => void
}

/** The field for a policy's value, beside its mode. Lists of origins use `OriginList`. */
export function ValueControl({ entry, draft, disabled, onChange }: ValueControlProps) {
  const { t } = useTranslation('teamPolicy')
  const { key, values, unit } = entry
  // Spread into every control, so that each has the policy's name as its accessible label; the
  // visible label is drawn elsewhere in the row.
  const control = { disabled, 'aria-label': t(`keys.${key}`) }
  switch (values.kind) {
    case 'switch':
      return <Switch {...control} checked={draft.on} onCheckedChange={(on) => onChange({ on })} />
    // A value without a translation is shown as it is, so a new choice stays selectable before its
    // text exists.
    case 'choice':
      return (
        <Select
          {...control}
          className="w-48"
          value={draft.text}
          options={values.values.map((value) => ({
            value,
            label: t(`values.${key}.${value}`, { defaultValue: value }),
          }))}
          onValueChange={(text) => onChange({ text })}
        />
      )
    case 'range':
    // Shares the number field but not the bounds. A range with min 1 and max 30 passes 1 and 30,
    // while a retention passes 0 and the largest safe integer, which in effect means no upper
    // limit. The draft holds the number as text in both cases.
    case 'retention':
      return (
        <span className="flex items-center gap-2">
          <NumberField
            {...control}
            className="w-20"
            min={values.kind === 'retention' ? 0 : values.min}
            max={values.kind === 'retention' ? Number.MAX_SAFE_INTEGER : values.max}
            value={draft.text}
            onValueChange={(text) => onChange({ text })}
          />
          {unit && <span className="text-muted">{t(`units.${unit}`)}</span>}
        </span>
      )
    case 'semver':
      return (
        <Input
          {...control}
          className="w-32"
          autoComplete="off"
          placeholder="0.1.0"
          value={draft.text}
          onChange={({ target }) => onChange({ text: target.value })}
        />
      )
    // The list needs the full width, so `PolicyRow` renders it below the mode instead of beside
    // it.
    case 'origins':
      return null
  }
}
