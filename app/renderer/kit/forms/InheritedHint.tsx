/*
 * Shows below a field which value applies without an override, and offers to clear the override by
 * button or by key. The key listener sits on the enclosing `Field`, so the hint has to be rendered
 * inside one for the key to work.
 */
import { useEffect, useEffectEvent, useRef } from 'react'
import { useTranslation } from 'react-i18next'
import { formatAccelerator } from '../../commands/accelerators.ts'
import { shortcutPlatform } from '../../commands/shortcuts.ts'
import { colon } from '../../format/labelled.ts'
import { Button } from '../controls/Button.tsx'
import { keepFocus } from '../layers/focus.ts'

export interface InheritedHintProps {
  /** The current value as displayed. Without a source, it is the built-in default. */
  inherited?: { value: string; sourceName?: string | null }
  /**
   * Without it there is no button, and the key keeps its normal effect. The button's text depends
   * on `inherited`: use the inherited value, use the default, or just clear.
   */
  onClearOverride?: () => void
}

const CLEAR_KEY = 'Alt+Delete'

/** Its button appears while one types, so Tab passes it by, and `CLEAR_KEY` in the field does the same. */
export function InheritedHint({ inherited, onClearOverride }: InheritedHintProps) {
  const { t } = useTranslation()
  const root = useRef<HTMLDivElement>(null)
  // An effect event sees the `onClearOverride` of the latest render, although the listener is
  // attached only once.
  const clear = useEffectEvent((event: KeyboardEvent) => {
    if (!event.altKey || event.key !== 'Delete' || !onClearOverride) return
    // Otherwise the browser could also delete text in the field.
    event.preventDefault()
    onClearOverride()
  })
  useEffect(() => {
    // Listening on the wrapper catches the key from any control in this field, but not from
    // neighbouring fields.
    const field = root.current?.closest<HTMLElement>('[data-field]')
    field?.addEventListener('keydown', clear)
    return () => field?.removeEventListener('keydown', clear)
  }, [])
  return (
    <div ref={root} className="flex flex-wrap items-center gap-x-3 text-sm text-muted">
      {inherited && (
        <span className="min-w-0 wrap-anywhere">
          {inherited.sourceName ? t('field.inherited', { source: inherited.sourceName }) : t('field.inheritedDefault')}
          {colon()}
          <span className="font-mono">{inherited.value}</span>
        </span>
      )}
      {onClearOverride && (
        <Button
          variant="link"
          size="inline"
          tabIndex={-1}
          title={formatAccelerator(CLEAR_KEY, shortcutPlatform())}
          aria-keyshortcuts={CLEAR_KEY}
          className="-my-1.5"
          onMouseDown={keepFocus}
          onClick={onClearOverride}
        >
          {t(inherited ? (inherited.sourceName ? 'field.useInherited' : 'field.useDefault') : 'actions.clear')}
        </Button>
      )}
    </div>
  )
}
