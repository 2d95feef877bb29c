/*
 * Lets a person choose a colour with a saturation and brightness square, a hue slider or a hex
 * field. Valid input from all three goes through emit, which stores the colour as HSV and reports
 * it as hex. The parent is expected to pass that hex back as the value; the stored HSV is used
 * only while it still stands for the same colour.
 */
import { type KeyboardEvent, type PointerEvent, useState } from 'react'
import { useTranslation } from 'react-i18next'
import { Input } from '../../../kit/controls/Input.tsx'
import { ErrorText } from '../../../kit/display/ErrorText.tsx'
import { type Hsv, colorToHsv, hsvToHex, normalizeHex, sameColor, toUnit } from '../../../theme/colour.ts'

interface ColorPickerProps {
  value: string
  /** Called with a lower-case "#rrggbb" at every move of the pointer. */
  onChange: (hex: string) => void
  label: string
}

const BLACK: Hsv = { h: 0, s: 0, v: 0 }
const KEY_STEP = 0.02
const SHIFT_STEP = 0.1
/**
 * Partial, so that looking up another key gives undefined and the key handler can leave it alone.
 */
const ARROWS: Partial<Record<string, [saturation: number, value: number]>> = {
  ArrowLeft: [-1, 0],
  ArrowRight: [1, 0],
  ArrowUp: [0, 1],
  ArrowDown: [0, -1],
}

/**
 * Full saturation at 50% lightness is the colour that HSV has at s = 1 and v = 1, the top right
 * corner of the square.
 */
const pureHue = (hue: number): string => `hsl(${hue} 100% 50%)`
/**
 * Between stops 60 degrees apart only one RGB channel changes, so a straight blend passes through
 * the true hues.
 */
const RAINBOW = `linear-gradient(to right, ${[0, 60, 120, 180, 240, 300, 360].map(pureHue).join(', ')})`
/**
 * The first layer lies on top: black fades out upwards, over white that fades out to the right,
 * over the pure hue. This gives v = 0 at the bottom and s = 0 at the left.
 */
const SHADES = 'linear-gradient(to top, #000, transparent), linear-gradient(to right, #fff, transparent)'

export function ColorPicker({ value, onChange, label }: ColorPickerProps) {
  const { t } = useTranslation()
  // Kept as HSV, because the RGB value loses the hue of a grey and the saturation of black.
  const [own, setOwn] = useState(() => colorToHsv(value) ?? BLACK)
  // The raw text while the hex field is being edited; undefined makes the field show the value.
  const [typed, setTyped] = useState<string>()
  // With h 200, s 0.5, v 0 and the value "#000000", the own colour is kept, so hue and saturation
  // survive a drag through black. A value changed from outside is converted instead, with the own
  // hue passed along.
  const shown = sameColor(hsvToHex(own), value) ? own : (colorToHsv(value, own.h) ?? own)
  const isInvalid = typed !== undefined && !normalizeHex(typed)

  function emit(colour: Hsv) {
    setOwn(colour)
    setTyped(undefined)
    onChange(hsvToHex(colour))
  }

  // The text is set after emit, which clears it: the last update wins, so the field keeps what was
  // typed. Text that gives no colour changes only the field.
  function type(text: string) {
    const colour = colorToHsv(text, shown.h)
    if (colour) emit(colour)
    setTyped(text)
  }

  // The slider ends at 359. A hue of 359.6 rounds to 360, and the remainder turns that into 0, the
  // same red.
  return (
    <div className="flex flex-col gap-3">
      <Square colour={shown} fill={value} label={label} onChange={emit} />
      <input
        type="range"
        min={0}
        max={359}
        aria-label={t('colorPicker.hue', { label })}
        value={Math.round(shown.h) % 360}
        onChange={({ target }) => emit({ ...shown, h: target.valueAsNumber })}
        style={{ backgroundImage: RAINBOW, color: pureHue(shown.h) }}
        className="h-3 w-full appearance-none rounded-full outline-offset-4 [&::-webkit-slider-thumb]:size-4 [&::-webkit-slider-thumb]:appearance-none [&::-webkit-slider-thumb]:rounded-full [&::-webkit-slider-thumb]:bg-current [&::-webkit-slider-thumb]:shadow-[inset_0_0_0_2px_#fff,0_0_0_1px_#0008]"
      />
      <div className="flex items-center gap-2">
        <span style={{ backgroundColor: value }} className="size-control shrink-0 rounded-md border border-control" />
        <Input
          aria-label={t('colorPicker.hex', { label })}
          autoComplete="off"
          invalid={isInvalid}
          value={typed ?? value}
          onChange={({ target }) => type(target.value)}
          onBlur={() => setTyped(undefined)}
          className="font-mono"
        />
      </div>
      {isInvalid && <ErrorText small>{t('colorPicker.invalid')}</ErrorText>}
    </div>
  )
}

function Square(props: { colour: Hsv; fill: string; label: string; onChange: (colour: Hsv) => void }) {
  const { colour, fill, label, onChange } = props
  const { t } = useTranslation()
  // Both numbers can lie outside 0 to 1, from a captured pointer beyond the border or an arrow key
  // at the edge, so they pass through toUnit.
  const moveTo = (s: number, v: number) => onChange({ h: colour.h, s: toUnit(s), v: toUnit(v) })
  // A slider role has one numeric value, so this is the saturation; the brightness is added in the
  // value text.
  const saturation = Math.round(colour.s * 100)

  function follow({ currentTarget, clientX, clientY, pointerId, buttons }: PointerEvent) {
    const { left, top, width, height } = currentTarget.getBoundingClientRect()
    // Follows only a primary-button drag that began in the square, and avoids dividing by zero. In
    // a square of 200 by 128, a point 150 from the left and 32 from the top gives s 0.75 and v
    // 0.75.
    if (buttons === 1 && currentTarget.hasPointerCapture(pointerId) && width > 0 && height > 0)
      moveTo((clientX - left) / width, 1 - (clientY - top) / height)
  }

  function onKeyDown(event: KeyboardEvent) {
    const direction = ARROWS[event.key]
    if (!direction) return
    // Keeps the arrow keys from scrolling the page. Other keys have returned already, so Tab still
    // works.
    event.preventDefault()
    const step = event.shiftKey ? SHIFT_STEP : KEY_STEP
    moveTo(colour.s + direction[0] * step, colour.v + direction[1] * step)
  }

  return (
    <div
      role="slider"
      tabIndex={0}
      aria-label={t('colorPicker.square', { label })}
      aria-valuemin={0}
      aria-valuemax={100}
      aria-valuenow={saturation}
      aria-valuetext={t('colorPicker.squareValue', { saturation, brightness: Math.round(colour.v * 100) })}
      onPointerDown={(event) => {
        // Must come before follow, which ignores a pointer that is not captured. Capture also
        // keeps the moves coming outside the square.
        event.currentTarget.setPointerCapture(event.pointerId)
        follow(event)
      }}
      onPointerMove={follow}
      onKeyDown={onKeyDown}
      style={{ backgroundColor: pureHue(colour.h), backgroundImage: SHADES }}
      className="relative h-32 cursor-crosshair touch-none rounded-md outline-offset-2"
    >
      <span
        style={{ left: `${colour.s * 100}%`, top: `${(1 - colour.v) * 100}%`, backgroundColor: fill }}
        className="absolute size-4 -translate-1/2 rounded-full shadow-[inset_0_0_0_2px_#fff,0_0_0_1px_#0008]"
      />
    </div>
  )
}
