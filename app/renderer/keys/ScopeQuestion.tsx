/*
 * Asks where a key should be used when the host logs in through an identity: for the identity, and
 * so for each host that uses it, or for the one host. It saves nothing itself; the answer goes to
 * the caller as a scope. Each answer is disabled if the vault of the record it would change is
 * view-only.
 */
import { useTranslation } from 'react-i18next'
import type { Host } from '#core-model/hosts/hosts'
import { Button } from '../kit/controls/Button.tsx'
import { Dialog } from '../kit/layers/Dialog.tsx'
import { useViewOnly } from '../state/entities.ts'
import type { KeyScope } from './install.ts'
import type { IdentityView } from './key-facts.ts'
import { useUsage } from './usage.ts'

interface ScopeQuestionProps {
  host: Host
  identity: IdentityView
  keyLabel: string
  onAnswer: (scope: KeyScope) => void
  onCancel: () => void
}

/** Asks whether a key is for a shared identity, and so for all its hosts, or for one host only. */
export function ScopeQuestion({ host, identity, keyLabel, onAnswer, onCancel }: ScopeQuestionProps) {
  const { t } = useTranslation('keychain')
  // Host and identity may lie in different vaults, so one answer can be possible without the
  // other.
  const isHostFixed = useViewOnly(host.vaultId)
  const isIdentityFixed = useViewOnly(identity.vaultId)
  const { usage } = useUsage(identity.id)
  // The question has to name how many hosts are affected, so it waits for the usage.
  if (!usage) return null
  const count = usage.hosts.length
  const names = { host: host.label, identity: identity.label, username: identity.username, key: keyLabel, count }
  const footer = (
    <>
      <Button onClick={onCancel}>{t('install.scope.cancel')}</Button>
      <Button
        disabled={isHostFixed}
        title={isHostFixed ? t('install.useKeyViewOnly', names) : undefined}
        onClick={() => onAnswer('host-only')}
      >
        {t('install.scope.hostOnly')}
      </Button>
      <Button
        variant="primary"
        className="max-w-full"
        disabled={isIdentityFixed}
        title={isIdentityFixed ? t('install.scope.identityViewOnly', names) : undefined}
        onClick={() => onAnswer('identity')}
      >
        <span className="truncate">{t('install.scope.changeIdentity', names)}</span>
      </Button>
    </>
  )
  // Open while mounted; closing it counts as cancelling, so the caller has to unmount it then.
  return (
    <Dialog
      open
      onOpenChange={onCancel}
      title={t('install.scope.title')}
      description={t('install.scope.body', names)}
      footer={footer}
    >
      <p>{t('install.scope.identityExplain', names)}</p>
      <p>
        {t('install.scope.hostOnlyExplain', names)}
        {!host.config.username && identity.username && ` ${t('install.scope.hostOnlyUsername', names)}`}
      </p>
    </Dialog>
  )
}
