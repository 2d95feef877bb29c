/*
 * Shows colours as a group of radio buttons, controlled by selectedId. Choices are reported from
 * the click of an item, because Radix reports no value change when the selected item is clicked
 * again. The ids must be unique, since they serve as React key and radio value; an id that matches
 * no option leaves all swatches unselected.
 */
import { RadioGroup } from 'radix-ui'
import type { ReactNode } from 'react'

export interface Swatch {
  id: string
  color: string
  label: string
  icon?: ReactNode
}

interface ColorSwatchesProps {
  options: readonly Swatch[]
  selectedId: string
  /** Also called for the selected swatch. */
  onChange: (swatch: Swatch) => void
  label: string
}

export function ColorSwatches({ options, selectedId, onChange, label }: ColorSwatchesProps) {
  return (
    <RadioGroup.Root aria-label={label} value={selectedId} className="flex flex-wrap items-center gap-0.5">
      {options.map((swatch) => (
        <RadioGroup.Item
          key={swatch.id}
          value={swatch.id}
          aria-label={swatch.label}
          title={swatch.label}
          onClick={() => onChange(swatch)}
          className="rounded-full border-2 border-transparent p-0.5 aria-checked:border-text"
        >
          <span style={{ backgroundColor: swatch.color }} className="grid size-4.5 place-items-center rounded-full">
            {swatch.icon}
          </span>
        </RadioGroup.Item>
      ))}
    </RadioGroup.Root>
  )
}
