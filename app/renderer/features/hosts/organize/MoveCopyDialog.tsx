/*
 * Moves or copies hosts to another vault, into one of its groups or its top level. The form keeps
 * only the choices; the vault, its groups and the warnings are worked out from them on each
 * render. Submitting runs send directly, but a team vault first brings up ConfirmSharing, which
 * submits the form when confirmed. The dialog closes only after the move or copy has succeeded.
 */
import { useMemo, useState } from 'react'
import { useTranslation } from 'react-i18next'
import type { Group, Host } from '#core-model/hosts/hosts'
import { personalVault } from '#core-model/records/personal-vault'
import { Combobox } from '../../../kit/controls/Combobox.tsx'
import { Select } from '../../../kit/controls/Select.tsx'
import { Notice } from '../../../kit/display/Notice.tsx'
import { Field } from '../../../kit/forms/Field.tsx'
import { useForm } from '../../../kit/forms/form-state.ts'
import { FormDialog } from '../../../kit/forms/FormDialog.tsx'
import { useGroups, useHosts, useVaults } from '../../../state/entities.ts'
import { useTargetVaults } from '../../../state/target-vaults.ts'
import type { HostsDialogProps } from '../screen/dialog-props.ts'
import { vaultIdsOf } from '../screen/rights.ts'
import { ConfirmSharing, HiddenHosts, JumpHostsLeft } from './Confirmations.tsx'
import { copyToVault, idsOf, moveToVault } from './operations.ts'
import { jumpHostsLeft, useHostsThrough } from './routes.ts'
import { TOP_LEVEL, useTargetGroups } from './target-groups.ts'

/**
 * Fixed arrays stand for data that is still loading. A new empty array on each render would make
 * the memo below compute again every time.
 */
const NO_HOSTS: readonly Host[] = []
const NO_GROUPS: readonly Group[] = []
/**
 * Each pair holds a value and the key of its text. The type of linkMode is derived from the first
 * items, so a new mode is added here alone.
 */
const LINK_MODES = [
  ['copy-links', 'moveCopy.copyLinks'],
  ['keep-personal', 'moveCopy.keepPersonal'],
] as const

interface Choices {
  /** Undefined for the first that is offered. */
  vaultId: string | undefined
  /**
   * Belongs to the chosen vault, so the two change together: picking another vault resets the
   * group to TOP_LEVEL, and picking a group also stores the vault shown at that moment, even if it
   * was only the default.
   */
  groupId: string
  linkMode: (typeof LINK_MODES)[number][0]
}
const INITIAL: Choices = { vaultId: undefined, groupId: TOP_LEVEL, linkMode: 'copy-links' }

export function MoveCopyDialog({ hosts, hidden, mode, onDone, onClose }: HostsDialogProps<'moveCopy'>) {
  const { t } = useTranslation(['hosts', 'teamPolicy'])
  const { data: vaults = [] } = useVaults()
  // The function send can be named before its declaration, and it reads the vault only when
  // called, after the render has set it.
  const form = useForm({ values: INITIAL, submit: send })
  const { vaultId, groupId, linkMode } = form.values
  const [isAsking, setAsking] = useState(false)

  const sourceIds = vaultIdsOf(hosts)
  const { offered, block, isOnly } = useTargetVaults(sourceIds)
  // Without a choice, the first offered vault is used. A chosen vault that is no longer offered
  // gives undefined, not another vault, and that disables submitting.
  const vault = vaultId === undefined ? offered[0] : offered.find(({ id }) => id === vaultId)
  const groups = useTargetGroups(vault?.id)
  // Only credentials of the personal vault can stay behind.
  const keepsCredentials = linkMode === 'keep-personal' && sourceIds.every((id) => id === personalVault(vaults)?.id)

  // The jump hosts of a host must be in the same vault.
  const strandedCount = useHostsThrough(mode === 'move' ? hosts : NO_HOSTS).length

  const { data: library = NO_HOSTS } = useHosts()
  const { data: allGroups = NO_GROUPS } = useGroups()
  const jumpsLeft = useMemo(() => {
    // TOP_LEVEL matches no group and so becomes null.
    const group = allGroups.find(({ id }) => id === groupId) ?? null
    return vault && jumpHostsLeft(hosts, { vaultId: vault.id, group }, { hosts: library, groups: allGroups })
  }, [hosts, vault, groupId, library, allGroups])

  async function send(): Promise<void> {
    if (!vault) return
    // Both actions share this target; the link mode is added only for a copy.
    const target = {
      ids: idsOf(hosts),
      targetVaultId: vault.id,
      targetGroupId: groupId === TOP_LEVEL ? null : groupId,
    }
    const isDone =
      mode === 'move'
        ? await moveToVault(target, hosts.length, vault.name)
        : await copyToVault({ ...target, linkMode }, hosts.length, vault.name)
    // After a failure the dialog stays open with its choices, ready for another try.
    if (!isDone) return
    onDone()
    onClose()
  }

  // The sharing question is skipped only if the credentials stay in the personal vault. A move
  // does not show the picker for the link mode, which then keeps its initial value, so moving to a
  // team vault always asks.
  return (
    <FormDialog
      open
      onOpenChange={onClose}
      title={t(`moveCopy.${mode}Title`, { count: hosts.length })}
      submitLabel={t(`moveCopy.${mode}`)}
      submitDisabled={!vault}
      {...form.dialog}
      onSubmit={() => (vault?.teamId && !keepsCredentials ? setAsking(true) : form.submit())}
    >
      <HiddenHosts hosts={hosts} hidden={hidden} />
      {block && <Notice>{t('teamPolicy:copyOut.dialog', { team: block.teamName ?? '' })}</Notice>}
      {isOnly && <Notice>{t('moveCopy.noOtherVault')}</Notice>}
      <JumpHostsLeft hosts={jumpsLeft} />
      {strandedCount > 0 && <Notice tone="warning">{t('moveCopy.leavesRoute', { count: strandedCount })}</Notice>}
      <Field label={t('moveCopy.targetVault')} htmlFor="transfer-vault" help="hostTransfer.vault">
        <Select
          id="transfer-vault"
          value={vault?.id}
          disabled={offered.length === 0}
          options={offered.map(({ id, name }) => ({ value: id, label: name }))}
          onValueChange={(chosen) => form.change({ vaultId: chosen, groupId: TOP_LEVEL })}
        />
      </Field>
      <Field label={t('moveCopy.targetGroup')} htmlFor="transfer-group" help="hostTransfer.group">
        <Combobox
          id="transfer-group"
          value={groupId}
          options={[{ value: TOP_LEVEL, label: t('editor.noGroup') }, ...groups]}
          onValueChange={(chosen) => form.change({ vaultId: vault?.id, groupId: chosen })}
        />
      </Field>
      {mode === 'copy' && (
        <Field label={t('moveCopy.linkMode')} htmlFor="transfer-links" help="hostTransfer.linkMode">
          <Select
            id="transfer-links"
            options={LINK_MODES.map(([value, label]) => ({ value, label: t(label) }))}
            {...form.bind('linkMode')}
          />
        </Field>
      )}
      {isAsking && vault && (
        <ConfirmSharing
          count={hosts.length}
          hosts={hosts}
          vaultName={vault.name}
          onConfirm={() => form.submit()}
          onClose={() => setAsking(false)}
        />
      )}
    </FormDialog>
  )
}
