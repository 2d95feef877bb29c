import type { ComponentProps, KeyboardEvent } from 'react'
import { cn } from '../cn.ts'
import { Input } from './Input.tsx'

export interface NumberFieldProps extends Omit<ComponentProps<typeof Input>, 'onChange' | 'onKeyDown'> {
  /** A string, so that it can be empty or unfinished. */
  value: string
  onValueChange: (text: string) => void
  min?: number
  max?: number
  step?: number
}

/** An integer. The arrow keys stay within the bounds; typed text is validated by the form. */
export function NumberField({ value, onValueChange, min, max, step = 1, className, ...props }: NumberFieldProps) {
  const number = value.trim() === '' || !Number.isFinite(Number(value)) ? undefined : Number(value)

  function type(text: string) {
    const kept = text.replace(/[^\d-]/g, '')
    const sign = kept.startsWith('-') && (min === undefined || min < 0) ? '-' : ''
    onValueChange(sign + kept.replaceAll('-', ''))
  }

  function stepByKey(event: KeyboardEvent) {
    if (event.key !== 'ArrowUp' && event.key !== 'ArrowDown') return
    event.preventDefault()
    const isUp = event.key === 'ArrowUp'
    const next = (number ?? (min ?? 0) - (isUp ? step : 0)) + (isUp ? step : -step)
    onValueChange(String(Math.min(Math.max(next, min ?? -Infinity), max ?? Infinity)))
  }

  return (
    <Input
      role="spinbutton"
      inputMode="numeric"
      autoComplete="off"
      aria-valuemin={min}
      aria-valuemax={max}
      // Otherwise an empty field is read as "0".
      aria-valuenow={number ?? (Number(props.placeholder) || undefined)}
      aria-valuetext={value || props.placeholder}
      {...props}
      value={value}
      className={cn('tabular-nums', className)}
      onChange={({ target }) => type(target.value)}
      onKeyDown={stepByKey}
    />
  )
}
