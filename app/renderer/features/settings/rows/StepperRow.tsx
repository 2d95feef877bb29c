/*
 * Shows a number between a minus and a plus button. The displayed value decides which button is
 * disabled, but the new number is computed from the stored one, which may already be ahead of the
 * display.
 */
import { useTranslation } from 'react-i18next'
import { IconButton } from '../../../kit/controls/IconButton.tsx'
import { Row, type RowProps } from './Row.tsx'

export interface StepperRowProps extends RowProps {
  value: number
  /** Called with the step and not its result, so that quick presses add up although `value` is updated later. */
  onChange: (step: (stored: number) => number) => unknown
  min: number
  max: number
  /** 1, or a fraction in tenths. */
  step?: number
  format?: (value: number) => string
}

export function StepperRow({ value, onChange, min, max, step = 1, format = String, ...row }: StepperRowProps) {
  const { t } = useTranslation()
  const { label } = row
  // Limits the result here as well, because a quick press can arrive before the button is
  // disabled: with a `max` of 6, another step from a stored 6 stays at 6.
  const stepBy = (delta: number) => onChange((stored) => Math.min(max, Math.max(min, roundTenth(stored + delta))))
  return (
    <Row {...row}>
      <div role="group" aria-label={label} className="flex items-center gap-1">
        <IconButton
          label={t('stepper.decrease', { label })}
          variant="secondary"
          size="sm"
          disabled={value <= min}
          onClick={() => stepBy(-step)}
        >
          −
        </IconButton>
        <output className="min-w-14 text-center tabular-nums">{format(value)}</output>
        <IconButton
          label={t('stepper.increase', { label })}
          variant="secondary"
          size="sm"
          disabled={value >= max}
          onClick={() => stepBy(step)}
        >
          +
        </IconButton>
      </div>
    </Row>
  )
}

/**
 * Removes floating-point residue: 0.1 + 0.2 gives 0.30000000000000004, which becomes 0.3.
 */
const roundTenth = (value: number): number => Math.round(value * 10) / 10
