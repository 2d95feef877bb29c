/*
 * Shows a search box whose text is kept by the caller. Typing, Escape and the clear button end in
 * `onChange`, and the box changes once the new `value` comes back. Whether `value` is empty
 * decides if Escape is handled here and if the clear button is shown.
 */
import { type ComponentProps, useImperativeHandle, useRef } from 'react'
import { useTranslation } from 'react-i18next'
import { isComposing } from '../../commands/accelerators.ts'
import { cn } from '../cn.ts'
import { keepsEscape } from '../layers/escape.ts'
import { IconButton } from './IconButton.tsx'
import { CloseIcon, SearchIcon } from '../icons.tsx'
import { inputClass } from '../styles.ts'

export interface SearchFieldProps extends Omit<ComponentProps<'input'>, 'onChange'> {
  value: string
  onChange: (text: string) => void
}

/** Escape clears the field; when it is empty, Escape is passed on. */
export function SearchField({ value, onChange, onKeyDown, className, ref, ...props }: SearchFieldProps) {
  const { t } = useTranslation()
  const input = useRef<HTMLInputElement>(null)
  // The component needs the element itself, to focus it, so the caller's ref is filled from the
  // inner one.
  useImperativeHandle(ref, () => input.current!, [])
  return (
    <div className={cn('relative flex min-w-0 items-center', className)}>
      <SearchIcon className="pointer-events-none absolute left-2.5 size-3.5 text-subtle" />
      <input
        ref={input}
        type="text"
        role="searchbox"
        autoComplete="off"
        spellCheck={false}
        placeholder={t('actions.search')}
        aria-label={t('actions.search')}
        {...props}
        {...(value !== '' && keepsEscape)}
        value={value}
        className={cn(inputClass, 'px-8 text-ellipsis placeholder-shown:pr-1')}
        onChange={({ target }) => onChange(target.value)}
        onKeyDown={(event) => {
          // Keys pressed during a composition belong to the input method. Without this, an Escape
          // meant for it would clear the whole text.
          if (isComposing(event.nativeEvent)) return
          if (event.key !== 'Escape' || value === '') return onKeyDown?.(event)
          event.preventDefault()
          event.stopPropagation()
          onChange('')
        }}
      />
      {value !== '' && (
        <IconButton
          label={t('actions.clear')}
          className="absolute right-1 size-6 text-muted"
          onClick={() => {
            onChange('')
            // The clear button disappears with the text, so the focus has to move back to the
            // input.
            input.current?.focus()
          }}
        >
          <CloseIcon className="size-3.5" />
        </IconButton>
      )}
    </div>
  )
}
