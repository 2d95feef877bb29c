/*
 * Asks before hosts or groups are deleted, connected to in bulk, shared or moved, and warns of
 * side effects. The exported dialogs supply texts and an action, while two private ones decide the
 * course: ConfirmDelete stays open and busy until its action is done, and ConfirmLeaving closes
 * before it acts. The notices on hidden hosts and on lost jump hosts are components of their own,
 * because the dialogs for bulk edits and for moving or copying show them as well.
 */
import type { ReactNode } from 'react'
import { useTranslation } from 'react-i18next'
import type { Host } from '#core-model/hosts/hosts'
import { counted, i18n } from '../../../i18n/i18n.ts'
import { Notice } from '../../../kit/display/Notice.tsx'
import { useSubmit } from '../../../kit/forms/submit.ts'
import { VaultNote } from '../../../kit/forms/VaultNote.tsx'
import { ConfirmDialog, type ConfirmDialogProps } from '../../../kit/layers/ConfirmDialog.tsx'
import { hostName } from '../../../state/host-names.ts'
import { useHostResolver } from '../../../state/host-resolver.ts'
import { linkedHost, shortPath, useSshConfigLink } from '../../../state/ssh-config-link.ts'
import { openHosts } from '../../../workspace/open-hosts.ts'
import type { ChosenHosts, HostsDialogProps } from '../screen/dialog-props.ts'
import { vaultIdsOf } from '../screen/rights.ts'
import { deleteGroup, deleteHosts, idsOf } from './operations.ts'
import { useHostsThrough } from './routes.ts'

/**
 * After a failed deletion onDeleted is not called, but the dialog still closes as soon as the
 * promise resolves, whatever its value.
 */
export function ConfirmDeleteHosts({ hosts, hidden, onDeleted, onClose }: HostsDialogProps<'deleteHosts'>) {
  const { t } = useTranslation('hosts')
  const count = hosts.length
  return (
    <ConfirmDelete
      title={t('select.deleteTitle', { count })}
      description={t('select.deleteMessage', { ...counted(count), label: hosts[0] && hostName(hosts[0]) })}
      remove={async () => (await deleteHosts(idsOf(hosts))) && onDeleted()}
      onClose={onClose}
    >
      <HiddenHosts hosts={hosts} hidden={hidden} />
      <DeletionNotes hosts={hosts} vaultIds={vaultIdsOf(hosts)} />
    </ConfirmDelete>
  )
}

/** Before something is done to hosts of which the list shows only some. */
export function HiddenHosts({ hosts: { length: count }, hidden }: ChosenHosts) {
  const { t } = useTranslation('hosts')
  // The comparison yields false for 0, which renders nothing; the bare number would show up as
  // text.
  return hidden > 0 && <Notice tone="warning">{t('select.countHidden', { count, hidden })}</Notice>
}

export function ConfirmDeleteGroup({ group, onClose }: HostsDialogProps<'deleteGroup'>) {
  const { t } = useTranslation('hosts')
  return (
    <ConfirmDelete
      title={t('confirm.deleteGroupTitle')}
      description={t('confirm.deleteDescription', { label: group.name })}
      remove={() => deleteGroup(group)}
      onClose={onClose}
    >
      <DeletionNotes vaultIds={[group.vaultId]} />
    </ConfirmDelete>
  )
}

export function ConfirmConnectMany({ hosts, onClose }: HostsDialogProps<'connectMany'>) {
  const { t } = useTranslation('hosts')
  return (
    <ConfirmDialog
      open
      title={t('confirm.quickConnectGroupTitle')}
      description={t('confirm.quickConnectGroupDescription', { count: hosts.length })}
      confirmLabel={t('menu.connect')}
      onConfirm={() => {
        // The question closes at once and does not wait for the connections to open.
        onClose()
        void openHosts(hosts)
      }}
      onCancel={onClose}
    />
  )
}

/** Sharing hosts with a team includes their keys and passwords. */
export function ConfirmSharing(props: Omit<HostsDialogProps<'confirmSharing'>, 'library'>) {
  // What is left in move, such as the handlers and the jump hosts, goes on to ConfirmLeaving
  // unchanged.
  const { count, hosts, vaultName, ...move } = props
  const { t } = useTranslation('hosts')
  const { identities, keys, resolve } = useHostResolver()
  // One of them may open many other machines.
  const logins = hosts.flatMap((host) => {
    // Works on resolved values, so a login counts even if the host itself does not set it.
    const { identityId, effectiveKeyId } = resolve(host)
    return [identities.get(identityId.value ?? ''), keys.get(effectiveKeyId.value ?? '')]
  })
  // Drops logins that were not found and names each label once: three hosts with the same key give
  // one name. If no name is left, the notice is omitted.
  const names = new Set(logins.flatMap((login) => login?.label ?? []))
  return (
    <ConfirmLeaving
      {...move}
      title={t('confirm.shareTitle', { vault: vaultName })}
      description={t('confirm.shareDescription', { count })}
      confirmLabel={t('confirm.share')}
    >
      {names.size > 0 && (
        <Notice>{t('confirm.shareLogins', { names: new Intl.ListFormat(i18n.language).format(names) })}</Notice>
      )}
    </ConfirmLeaving>
  )
}

/** Before hosts move to another vault of the person's own, without all that they need. */
export function ConfirmMove({ count, ...move }: Omit<HostsDialogProps<'confirmMove'>, 'library'>) {
  const { t } = useTranslation('hosts')
  return <ConfirmLeaving {...move} title={t('moveCopy.moveTitle', { count })} confirmLabel={t('moveCopy.move')} />
}

interface ConfirmLeavingProps extends Pick<ConfirmDialogProps, 'title' | 'description' | 'confirmLabel' | 'onConfirm'> {
  /**
   * Undefined, like an empty list, shows no warning.
   */
  jumpsLeft?: readonly Host[] | undefined
  children?: ReactNode
  onClose: () => void
}

function ConfirmLeaving(props: ConfirmLeavingProps) {
  const { title, description, confirmLabel, jumpsLeft, children, onConfirm, onClose } = props
  return (
    <ConfirmDialog
      open
      title={title}
      description={description}
      confirmLabel={confirmLabel}
      onConfirm={() => {
        // The order matters to a caller that keeps its own dialog open below: the question is gone
        // before the action starts there.
        onClose()
        onConfirm()
      }}
      onCancel={onClose}
    >
      {children}
      <JumpHostsLeft hosts={jumpsLeft} />
    </ConfirmDialog>
  )
}

/** Names what hosts lose when they move to another vault. */
export function JumpHostsLeft({ hosts = NO_HOSTS }: { hosts?: readonly Host[] | undefined }) {
  const { t, i18n } = useTranslation('hosts')
  if (hosts.length === 0) return null
  const names = shortList(hosts, i18n.language)
  return <Notice tone="warning">{t('moveCopy.jumpsLeft', { count: hosts.length, names })}</Notice>
}

/**
 * Ten hosts give eight names and "…" as a ninth item, while exactly eight are all named without
 * it. The message states the full number separately.
 */
function shortList(hosts: readonly Host[], language: string): string {
  const names = hosts.slice(0, NAMED_HOSTS).map(hostName)
  if (hosts.length > NAMED_HOSTS) names.push('…')
  return new Intl.ListFormat(language).format(names)
}

interface DeletionNotesProps {
  /** The hosts that are deleted. */
  hosts?: readonly Host[]
  vaultIds: readonly string[]
}

/**
 * One shared array, so that a missing list is the same value on each render.
 */
const NO_HOSTS: readonly Host[] = []
/** More names would hide the question. */
const NAMED_HOSTS = 8

/** Whom a deletion concerns besides the person: other members of the vault, and hosts that connect through these. */
export function DeletionNotes({ hosts = NO_HOSTS, vaultIds }: DeletionNotesProps) {
  const { t, i18n } = useTranslation('hosts')
  const stranded = useHostsThrough(hosts)
  const link = useSshConfigLink()
  // Compares with false strictly, because a host without a link gives undefined and must not bring
  // up the note about the file.
  const isInFile = hosts.some(({ id }) => linkedHost(link, id)?.derived === false)
  return (
    <>
      {link && isInFile && (
        <Notice tone="warning">{t('sshConfig.deleteNote', { file: shortPath(link, link.path) })}</Notice>
      )}
      {stranded.length > 0 && (
        <Notice tone="warning">
          {t('select.deleteRoute', { count: stranded.length, names: shortList(stranded, i18n.language) })}
        </Notice>
      )}
      <VaultNote vaultIds={vaultIds} use="delete" />
    </>
  )
}

interface ConfirmDeleteProps {
  title: string
  description: string
  /** Shows its own error. */
  remove: () => Promise<unknown>
  onClose: () => void
  children: ReactNode
}

/**
 * The rest of the props holds the title, the description and also the children, which all go to
 * the dialog.
 */
function ConfirmDelete({ remove, onClose, ...texts }: ConfirmDeleteProps) {
  const { t } = useTranslation('hosts')
  // Closes once the action resolves, even if it reports failure, since the action shows its own
  // error. A rejected promise skips onClose.
  const { submit, isBusy } = useSubmit(true, () => remove().then(onClose))
  return (
    <ConfirmDialog
      {...texts}
      open
      destructive
      busy={isBusy}
      confirmLabel={t('select.delete')}
      onConfirm={submit}
      onCancel={onClose}
    />
  )
}
