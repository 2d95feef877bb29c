export interface SliderProps {
  value: number
  min: number
  max: number
  step: number
  label: string
  /** The value as screen readers say it. */
  valueText: string
  onChange: (value: number) => void
  /** Called when the pointer or key is released. */
  onCommit: () => void
}

export function Slider({ value, min, max, step, label, valueText, onChange, onCommit }: SliderProps) {
  // The browser's slider stops at the last whole step before the end.
  const change = (chosen: number) => onChange(chosen + step > max ? max : chosen)
  return (
    <input
      type="range"
      min={min}
      max={max}
      step={step}
      value={value}
      aria-label={label}
      aria-valuetext={valueText}
      onChange={({ target }) => change(target.valueAsNumber)}
      onPointerUp={onCommit}
      onKeyUp={onCommit}
      className="h-4 min-w-24 flex-1 accent-primary"
    />
  )
}
