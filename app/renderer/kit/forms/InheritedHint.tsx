import { useTranslation } from 'react-i18next'
import { colon } from '../../format/labelled.ts'
import { Button } from '../controls/Button.tsx'

export interface InheritedHintProps {
  /** The current value as displayed. Without a source, it is the built-in default. */
  inherited?: { value: string; sourceName?: string | null }
  onClearOverride?: () => void
}

export function InheritedHint({ inherited, onClearOverride }: InheritedHintProps) {
  const { t } = useTranslation()
  return (
    <div className="flex flex-wrap items-center gap-x-3 text-sm text-muted">
      {inherited && (
        <span className="min-w-0 wrap-anywhere">
          {inherited.sourceName ? t('field.inherited', { source: inherited.sourceName }) : t('field.inheritedDefault')}
          {colon()}
          <span className="font-mono">{inherited.value}</span>
        </span>
      )}
      {onClearOverride && (
        <Button variant="link" size="inline" className="-my-1.5" onClick={onClearOverride}>
          {t('field.clearOverride')}
        </Button>
      )}
    </div>
  )
}
