/*
 * Draws one colour of the theme being edited as a row with a swatch, a name, a value and a reset
 * button. The row holds no state: it reads the draft and reports selection, pointing and reset to
 * its parent, which passes new props back. A field without its own value still gets a swatch,
 * filled with the colour that `effectiveColor` yields for it.
 */
import { useTranslation } from 'react-i18next'
import { cn } from '../../../../../kit/cn.ts'
import { Button } from '../../../../../kit/controls/Button.tsx'
import { ErrorText } from '../../../../../kit/display/ErrorText.tsx'
import {
  type ColorField,
  type ThemeDraft,
  effectiveColor,
  hasUseHint,
  isOptionalField,
} from '../../../../../theme/theme-colours.ts'
import { errorText } from '../../../../../validation/error-text.ts'
import type { FieldError } from '../../../../../validation/fields.ts'

export interface ColorRowProps {
  field: ColorField
  draft: ThemeDraft
  /**
   * A falsy value means no problem; otherwise the value turns red and the message takes a line of
   * its own below.
   */
  problem: FieldError
  isSelected: boolean
  onSelect: () => void
  /**
   * Called with the field on entering the row and with undefined on leaving it.
   */
  onPoint: (field: ColorField | undefined) => void
  onReset: () => void
}

export function ColorRow({ field, draft, problem, isSelected, onSelect, onPoint, onReset }: ColorRowProps) {
  const { t } = useTranslation('settings')
  const color = t(`customThemes.colors.${field}`)
  // Undefined when the draft sets no colour here. The swatch border is then dashed and the text
  // shows the default label instead of a value.
  const own = draft[field]
  const value = own ?? t('customThemes.default')
  // React's focus events bubble, so focus on either button inside also reports the row as pointed
  // at, which gives keyboard users the same highlight. The reset button is made invisible rather
  // than removed, so it keeps its space and the values stay aligned between rows.
  return (
    <div
      onPointerEnter={() => onPoint(field)}
      onPointerLeave={() => onPoint(undefined)}
      onFocus={() => onPoint(field)}
      onBlur={() => onPoint(undefined)}
      className={cn(
        'flex flex-wrap items-center first:rounded-t-lg last:rounded-b-lg',
        isSelected ? 'bg-primary-surface' : 'hover:bg-surface-hover',
      )}
    >
      <button
        type="button"
        aria-label={t('customThemes.colorRowLabel', { color, value })}
        aria-pressed={isSelected}
        onClick={onSelect}
        className="flex min-w-0 flex-1 items-center gap-3 rounded-lg px-3 py-2 text-left -outline-offset-2"
      >
        <span
          style={{ backgroundColor: effectiveColor(field, draft) }}
          className={cn('size-6 shrink-0 rounded-md border', own ? 'border-control' : 'border-dashed border-text')}
        />
        <span className="flex min-w-0 flex-1 flex-col">
          <span className={cn(isSelected && 'font-semibold')}>{color}</span>
          {hasUseHint(field) && <span className="text-xs text-muted">{t(`customThemes.uses.${field}`)}</span>}
        </span>
        <span className={cn('max-w-1/3 truncate font-mono text-sm', problem ? 'text-danger' : 'text-muted')}>
          {value}
        </span>
      </button>
      <Button
        size="sm"
        variant="text"
        aria-label={t('customThemes.resetLabel', { color })}
        onClick={onReset}
        className={cn('mr-1.5', !(own && isOptionalField(field)) && 'invisible')}
      >
        {t('customThemes.reset')}
      </Button>
      {problem && (
        <ErrorText small className="w-full px-3 pb-2">
          {errorText(problem)}
        </ErrorText>
      )}
    </div>
  )
}
