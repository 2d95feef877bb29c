/*
 * Turns an error into an `EmptyState` with its message, and with a button only if there is an
 * `onRetry`.
 */
import { useTranslation } from 'react-i18next'
import { messageOf } from '#core-model/errors'
import { Button } from '../controls/Button.tsx'
import { WarningIcon } from '../icons.tsx'
import { EmptyState } from './EmptyState.tsx'

/** Replaces content that could not be loaded. */
export function LoadFailure({ error, onRetry }: { error: unknown; onRetry?: () => unknown }) {
  // Keys without a prefix are looked up in `terminal`, the first namespace; `profile` is named for
  // the button's label.
  const { t } = useTranslation(['terminal', 'profile'])
  return (
    <EmptyState
      icon={<WarningIcon />}
      title={t('errors.generic')}
      description={messageOf(error)}
      action={onRetry && <Button onClick={() => onRetry()}>{t('profile:retry')}</Button>}
    />
  )
}
