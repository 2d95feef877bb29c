/*
 * Shows how the installation of a key went on each host, and lets the user switch a host's login
 * to that key. A click goes through offer(), which either applies the key at once or first asks
 * whether a shared identity or just this host should change. The answer comes back to apply(),
 * which saves through applyKeyToHost, reports by toast and notes the hosts that are done. The
 * results themselves belong to the parent; this component holds just the open question and the
 * finished hosts.
 */
import type { TFunction } from 'i18next'
import { useEffect, useRef, useState } from 'react'
import { useTranslation } from 'react-i18next'
import type { EntityView } from '#contract/ipc/views/entities'
import { messageOf } from '#core-model/errors'
import type { Host } from '#core-model/hosts/hosts'
import { findIn } from '#core-model/records/vault-records'
import { Button } from '../kit/controls/Button.tsx'
import { HelpText } from '../kit/display/HelpText.tsx'
import { StateDot } from '../kit/display/StateDot.tsx'
import { Dialog } from '../kit/layers/Dialog.tsx'
import { toast } from '../kit/layers/toast.ts'
import { VirtualList } from '../kit/screens/VirtualList.tsx'
import { isViewOnly, byId, useHosts, useIdentities, useVaults, useViewOnly } from '../state/entities.ts'
import { hostName } from '../state/host-names.ts'
import { type InstallCounts, type InstallResult, type KeyScope, applyKeyToHost } from './install.ts'
import type { IdentityView, KeyView } from './key-facts.ts'
import { useUsage } from './usage.ts'

interface InstallResultsProps {
  keyRow: KeyView
  hostIds: readonly string[]
  results: ReadonlyMap<string, InstallResult>
  /** The result of a finished run. */
  counts: InstallCounts | undefined
}

type HostView = EntityView<'host'>

/**
 * Needs an entry for each state of InstallResult. A key that was already present counts as just as
 * good as an added one.
 */
const TONES = { waiting: 'off', running: 'busy', added: 'on', present: 'on', failed: 'error' } as const

/** The result for each host, and the offer to log in with the key where it was installed. */
export function InstallResults({ keyRow, hostIds, results, counts }: InstallResultsProps) {
  const { t } = useTranslation('keychain')
  const { data: hosts = [] } = useHosts()
  const { data: vaults } = useVaults()
  const hostsById = byId(hosts)
  const { data: identities } = useIdentities()
  const identitiesById = byId(identities)
  // Hosts whose login was switched here; their buttons stay disabled until this component is
  // unmounted.
  const [appliedIds, setAppliedIds] = useState<ReadonlySet<string>>(new Set())
  // Set while the user has to choose between the identity and the host; undefined closes the
  // question.
  const [question, setQuestion] = useState<{ host: HostView; identity: IdentityView }>()
  const box = useRef<HTMLDivElement>(null)
  // In a low window, the results would be out of sight.
  useEffect(() => {
    // With “nearest”, nothing moves if the box is already in view, so the repeated calls during a
    // run do not make the dialog jump.
    box.current?.scrollIntoView({ block: 'nearest' })
  }, [results, counts])

  // Without “through”, the host itself is changed. Errors end in a toast, so callers need not wait
  // for the promise.
  async function apply(host: HostView, through?: { identity: IdentityView; scope: KeyScope }) {
    const names = { host: hostName(host), identity: through?.identity.label ?? '', key: keyRow.label }
    // The question closes before the save starts, so it cannot be answered twice.
    setQuestion(undefined)
    try {
      const outcome = await applyKeyToHost(host, keyRow.id, through)
      // A changed identity switches all hosts that log in through it: if web and db share ops, an
      // answer given for web finishes db too. In the other cases just the clicked host is done.
      const changed =
        outcome === 'identity'
          ? hosts.filter(
              ({ vaultId, config }) => findIn(vaultId, identitiesById, config.identityId) === through?.identity,
            )
          : [host]
      // Builds on the latest set, so two saves that overlap do not lose each other's hosts.
      setAppliedIds((before) => before.union(new Set(changed.map(({ id }) => id))))
      const done = { identity: 'useKeyIdentityDone', host: 'useKeyDone', already: 'useKeyAlready' } as const
      toast({ title: t(`install.${done[outcome]}`, names), variant: 'success' })
    } catch (error) {
      // The host is not marked as done, so its button can be used again after a failure.
      toast({ title: t('install.useKeyFailed', { ...names, message: messageOf(error) }), variant: 'error' })
    }
  }

  function offer(host: HostView, identity: IdentityView | undefined) {
    // An identity that cannot be found counts as none here, and applyKeyToHost then removes the
    // dangling reference. If the identity already has this key, the identity scope leads to the
    // answer “already” without a save. A question is needed just where the identity would get a
    // different key.
    if (!identity) void apply(host)
    else if (identity.keyId === keyRow.id) void apply(host, { identity, scope: 'identity' })
    else setQuestion({ host, identity })
  }

  function drawResult({ hostId, result }: { hostId: string; result: InstallResult }) {
    const host = hostsById.get(hostId)
    // The host may have been deleted since the run; its result is then shown under its id, and its
    // button is disabled.
    const label = host ? hostName(host) : hostId
    const identity = host && findIn(host.vaultId, identitiesById, host.config.identityId)
    const hasKey = result.state === 'added' || result.state === 'present'
    // Blocked only if neither record can be changed. With a view-only host and an identity that
    // can be edited, the button works, and the question disables the answer that is not possible.
    // Without an identity, the host is simply checked twice.
    const isBlocked = !host || [host, identity ?? host].every(({ vaultId }) => isViewOnly(vaults, vaultId))
    return (
      <div role="listitem" className="flex items-center gap-3 px-3 py-2">
        <div className="flex min-w-0 flex-1 flex-col gap-0.5 wrap-anywhere">
          <span className="truncate font-semibold">{label}</span>
          <StateDot tone={TONES[result.state]} label={resultText(result, t)} className="*:whitespace-normal" />
          {hasKey && identity && <HelpText>{t('install.viaIdentity', { identity: identity.label })}</HelpText>}
        </div>
        {hasKey && host && host.vaultId !== keyRow.vaultId ? (
          <HelpText>{t('install.useKeyOtherVault')}</HelpText>
        ) : (
          hasKey && (
            <Button
              size="sm"
              className="max-w-1/2"
              disabled={!identities || isBlocked || appliedIds.has(hostId)}
              title={isBlocked ? t('install.useKeyViewOnly', { host: label }) : undefined}
              onClick={() => host && offer(host, identity)}
            >
              <span className="truncate">{t('install.useKey', { host: label })}</span>
            </Button>
          )
        )}
      </div>
    )
  }

  // Follows the order of the chosen hosts. One that was chosen after the run has no result yet and
  // gets no line.
  const lines = hostIds.flatMap((hostId) => {
    const result = results.get(hostId)
    return result ? [{ hostId, result }] : []
  })
  return (
    <div ref={box} className="shrink-0">
      {lines.length > 0 && (
        <VirtualList
          role="list"
          tabIndex={0}
          className="h-auto max-h-56 rounded-lg border"
          items={lines}
          estimateSize={54}
          renderItem={drawResult}
        />
      )}
      <p role="status" className="pt-3 empty:hidden">
        {counts && t('install.done', counts)}
      </p>
      {question && (
        <ScopeQuestion
          {...question}
          keyLabel={keyRow.label}
          onAnswer={(scope) => void apply(question.host, { identity: question.identity, scope })}
          onCancel={() => setQuestion(undefined)}
        />
      )}
    </div>
  )
}

/**
 * The state is part of the translation key, so a new state needs a text of its own. An added key
 * whose folder had to be created gets a different text from other added keys.
 */
function resultText(result: InstallResult, t: TFunction<'keychain'>): string {
  if (result.state === 'failed') return t('install.failed', { reason: result.reason })
  return t(result.state === 'added' && result.createdDir ? 'install.addedCreated' : `install.${result.state}`)
}

interface ScopeQuestionProps {
  host: Host
  identity: IdentityView
  keyLabel: string
  onAnswer: (scope: KeyScope) => void
  onCancel: () => void
}

/** Asks whether a key is for a shared identity, and so for all its hosts, or for one host only. */
function ScopeQuestion({ host, identity, keyLabel, onAnswer, onCancel }: ScopeQuestionProps) {
  const { t } = useTranslation('keychain')
  // The two records may lie in different vaults, so each answer is disabled on its own.
  const isHostFixed = useViewOnly(host.vaultId)
  const isIdentityFixed = useViewOnly(identity.vaultId)
  const { usage } = useUsage(identity)
  // The texts name the number of hosts, so nothing is drawn until the usage is known.
  if (!usage) return null
  const count = usage.hosts.length
  // The count also selects the plural form, as in “ops (2 hosts)”.
  const names = { host: hostName(host), identity: identity.label, username: identity.username, key: keyLabel, count }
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
  // Closing the dialog in any other way counts as cancelling, and saves nothing.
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
