export interface SliderProps {
  value: number
  min: number
  max: number
  step: number
  label: string
  /** What is read out for the value. */
  valueText: string
  onChange: (value: number) => void
  /** The pointer or the key has been let go. */
  onCommit: () => void
}

export function Slider({ value, min, max, step, label, valueText, onChange, onCommit }: SliderProps) {
  // The control stops at the last whole step before the end.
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
