import { useMemo, useState } from 'react'
import { useTranslation } from 'react-i18next'
import type { Host } from '#core-model/hosts/hosts'
import { personalVault } from '#core-model/records/personal-vault'
import { invoke } from '../../../bridge.ts'
import { Combobox } from '../../../kit/controls/Combobox.tsx'
import { Select } from '../../../kit/controls/Select.tsx'
import { Notice } from '../../../kit/display/Notice.tsx'
import { Field } from '../../../kit/forms/Field.tsx'
import { FormDialog } from '../../../kit/forms/FormDialog.tsx'
import { useSubmit } from '../../../kit/forms/submit.ts'
import { attempt, toast } from '../../../kit/layers/toast.ts'
import { useHosts, useVaults } from '../../../state/entities.ts'
import { useHostResolver } from '../../../state/host-resolver.ts'
import { useTargetVaults } from '../../../state/target-vaults.ts'
import type { HostsDialogProps } from '../screen/dialog-props.ts'
import { vaultIdsOf } from '../screen/rights.ts'
import { ConfirmSharing } from './Confirmations.tsx'
import { idsOf } from './operations.ts'
import { TOP_LEVEL, useTargetGroups } from './target-groups.ts'

const NO_HOSTS: readonly Host[] = []
const LINK_MODES = [
  ['copy-links', 'moveCopy.copyLinks'],
  ['keep-personal', 'moveCopy.keepPersonal'],
] as const

export function MoveCopyDialog({ hosts, mode, onDone, onClose }: HostsDialogProps<'moveCopy'>) {
  const { t } = useTranslation(['hosts', 'teamPolicy'])
  const { data: vaults = [] } = useVaults()
  const { data: library = NO_HOSTS } = useHosts()
  const { groups: groupsById, resolve } = useHostResolver()
  const [choice, setChoice] = useState<{ vaultId?: string; groupId: string }>({ groupId: TOP_LEVEL })
  const [linkMode, setLinkMode] = useState<(typeof LINK_MODES)[number][0]>('copy-links')
  const [isAsking, setAsking] = useState(false)

  const sourceIds = vaultIdsOf(hosts)
  const { offered, block, isOnly } = useTargetVaults(sourceIds)
  const vault = choice.vaultId === undefined ? offered[0] : offered.find(({ id }) => id === choice.vaultId)
  const groups = useTargetGroups(vault?.id)
  // Only credentials of the personal vault can stay behind.
  const keepsCredentials = linkMode === 'keep-personal' && sourceIds.every((id) => id === personalVault(vaults)?.id)

  const strandedCount = useMemo(() => {
    // The jump hosts of a host must be in the same vault.
    const moving = new Set(mode === 'move' ? idsOf(hosts) : [])
    const leadsThrough = (chain: readonly string[] | null | undefined) => chain?.some((hop) => moving.has(hop))
    // Resolving thousands of hosts would delay the dialog.
    if (![...library, ...groupsById.values()].some(({ config }) => leadsThrough(config.hostChain))) return 0
    return library.filter((host) => !moving.has(host.id) && leadsThrough(resolve(host).hostChain.value)).length
  }, [mode, hosts, library, groupsById, resolve])

  const { submit, isBusy } = useSubmit(true, async () => {
    if (!vault) return
    const request = {
      ids: idsOf(hosts),
      targetVaultId: vault.id,
      targetGroupId: choice.groupId === TOP_LEVEL ? null : choice.groupId,
    }
    const send = () =>
      mode === 'move' ? invoke('entities.move', request) : invoke('entities.copy', { ...request, linkMode })
    if (!(await attempt(send))) return
    const done = { count: hosts.length, target: vault.name }
    toast({ title: t(mode === 'move' ? 'select.moved' : 'select.copied', done), variant: 'success' })
    onDone()
    onClose()
  })

  return (
    <FormDialog
      open
      onOpenChange={onClose}
      title={t(`moveCopy.${mode}Title`, { count: hosts.length })}
      submitLabel={t(`moveCopy.${mode}`)}
      submitDisabled={!vault}
      busy={isBusy}
      onSubmit={() => (vault?.teamId && !keepsCredentials ? setAsking(true) : submit())}
    >
      {block && <Notice>{t('teamPolicy:copyOut.dialog', { team: block.teamName ?? '' })}</Notice>}
      {isOnly && <Notice>{t('moveCopy.noOtherVault')}</Notice>}
      {strandedCount > 0 && <Notice tone="warning">{t('moveCopy.leavesRoute', { count: strandedCount })}</Notice>}
      <Field label={t('moveCopy.targetVault')} htmlFor="transfer-vault" help="hostTransfer.vault">
        <Select
          id="transfer-vault"
          value={vault?.id}
          disabled={offered.length === 0}
          options={offered.map(({ id, name }) => ({ value: id, label: name }))}
          onValueChange={(vaultId) => setChoice({ vaultId, groupId: TOP_LEVEL })}
        />
      </Field>
      <Field label={t('moveCopy.targetGroup')} htmlFor="transfer-group" help="hostTransfer.group">
        <Combobox
          id="transfer-group"
          value={choice.groupId}
          options={[{ value: TOP_LEVEL, label: t('editor.noGroup') }, ...groups]}
          onValueChange={(groupId) => setChoice({ vaultId: vault?.id, groupId })}
        />
      </Field>
      {mode === 'copy' && (
        <Field label={t('moveCopy.linkMode')} htmlFor="transfer-links" help="hostTransfer.linkMode">
          <Select
            id="transfer-links"
            value={linkMode}
            options={LINK_MODES.map(([value, label]) => ({ value, label: t(label) }))}
            onValueChange={setLinkMode}
          />
        </Field>
      )}
      {isAsking && vault && (
        <ConfirmSharing
          count={hosts.length}
          vaultName={vault.name}
          onConfirm={submit}
          onClose={() => setAsking(false)}
        />
      )}
    </FormDialog>
  )
}
