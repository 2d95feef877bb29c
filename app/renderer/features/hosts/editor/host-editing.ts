import { useEffect, useRef, useState } from 'react'
import type { SshConfigLinkState } from '#contract/ipc/views/ssh-config'
import type { QuickAddress } from '#core-model/connect/connect-input'
import { Host, type Tag } from '#core-model/hosts/hosts'
import type { ResolvedHostConfig } from '#core-model/hosts/resolve-host'
import { type OsId, canonicalOsId } from '#core-model/hosts/os-catalogue'
import { FILE_KEYS, isPattern } from '#core-model/hosts/ssh-config'
import { newId, newRecord } from '#core-model/ids'
import { tagKey } from '#core-model/records/tags'
import { invoke } from '../../../bridge.ts'
import { i18n } from '../../../i18n/i18n.ts'
import { useForm } from '../../../kit/forms/form-state.ts'
import { announceFailure } from '../../../kit/layers/toast.ts'
import { saveWritten, useNewest, useViewOnly } from '../../../state/entities.ts'
import { useCloseOnLock } from '../../../state/lock.ts'
import { linkedGroupId, linkedHost, shortPath, useSshConfigLink } from '../../../state/ssh-config-link.ts'
import { errorText } from '../../../validation/error-text.ts'
import { validateHostAddress, validateName } from '../../../validation/fields.ts'
import { withSchemaErrors } from '../../../validation/schema-errors.ts'
import type { HostsDialogProps } from '../screen/dialog-props.ts'
import {
  type ConfigDraft,
  type Errors,
  advancedHasContent,
  chainError,
  configErrors,
  goneGroupError,
  joinConfig,
  rebaseDraft,
  splitConfig,
  withoutTypedSecrets,
} from './config/draft.ts'
import { ADVANCED_FIELDS } from './config/fields.ts'
import { resolveDraft, useEditorRecords } from './config/records.ts'

const SSH_PORT = 22

export type HostEditorProps = Omit<HostsDialogProps<'hostEditor'>, 'library'>
export type HostEditing = ReturnType<typeof useHostEditing>

/** The form of an open host editor, its conflicts with the stored host and the ssh_config file, and saving. */
export function useHostEditing({ host, place, prefill, onCreated, onClose }: HostEditorProps) {
  const [newHostId] = useState(newId)
  const live = useNewest(host)
  /** The stored version that the form began with. */
  const [base, setBase] = useState(host)
  const { id, vaultId } = base ?? { id: newHostId, vaultId: place.vaultId }
  const records = useEditorRecords(vaultId)
  const [opened, setOpened] = useState(() => {
    const draft = draftFrom(host ?? { ...prefill, parentGroupId: place.parentGroupId })
    if (!prefill?.jump) return draft
    const { inherited } = resolveDraft(records, { ...draft, id, vaultId })
    return { ...draft, config: { ...ownWay(prefill.jump, inherited), ...draft.config }, jump: prefill.jump }
  })
  const [isAdvancedOpen, setAdvancedOpen] = useState(() => advancedHasContent(opened))

  const link = useSshConfigLink()
  const entry = linkedHost(link, id)
  const [linkVersion, setLinkVersion] = useState(entry?.version)
  if (entry && linkVersion === undefined) setLinkVersion(entry.version)
  const [hasLinkConflict, setLinkConflict] = useState(false)
  /** The last saved version of which the file kept only a part, and that part. */
  const [outdone, setOutdone] = useState<{ saved: Host; kept: Host }>()

  const resolve = (draft: HostDraft) => resolveDraft(records, { ...draft, id, vaultId })
  const chainOf = (draft: HostDraft) => draft.config.hostChain ?? resolve(draft).effective.hostChain.value ?? []
  const form = useForm({
    values: opened,
    validate: (draft): Errors => {
      const errors: Errors = {
        label: errorText(validateName(draft.label)),
        address: errorText(validateHostAddress(draft.address.trim())),
        ...configErrors(draft, opened),
        hostChain: chainError(id, chainOf(draft), records.hosts),
        ...linkErrors(draft, { id, config: opened.config }, link),
        parentGroupId:
          host && live !== null && draft.parentGroupId === opened.parentGroupId
            ? undefined
            : goneGroupError(draft.parentGroupId, records),
        notes: undefined,
        ...(link && outdone && outdoneErrors(hostFromDraft(outdone.saved, draft), outdone, link)),
      }
      const record = base ?? ({ ...newRecord(vaultId, 0), id, type: 'host' } as const)
      return withSchemaErrors(errors, Host, hostFromDraft(record, draft))
    },
    submit: (draft) => save(draft).catch(announceFailure(i18n.t('hosts:editor.errors.saveFailed'))),
    reveal: (name) => ADVANCED_FIELDS.includes(name) && setAdvancedOpen(true),
    viewOnly: useViewOnly(vaultId),
  })
  const { viewOnly } = form.panel
  // Another window has moved the host to another vault.
  if (base && live && live.vaultId !== vaultId) rebase(live)
  useCloseOnLock(() => form.change({ config: withoutTypedSecrets(form.values.config) }))

  // Only checks the fields, once, which shows the error and focuses its field.
  const checked = useRef(outdone)
  useEffect(() => {
    if (outdone === checked.current || form.isBusy) return
    checked.current = outdone
    form.submit(() => {})
  }, [outdone, form])

  async function save(draft: HostDraft): Promise<void> {
    // Saving again after the question was shown is the person's answer.
    if (entry && !hasLinkConflict) {
      const now = linkedHost(await invoke('sshConfig.state'), id)
      if (now && now.version !== linkVersion) return setLinkConflict(true)
    }
    setLinkConflict(false)
    const tagIds = await resolveTagIds(draft, vaultId)
    const edited = { ...draft, tagIds, config: { ...draft.config, ...(await savedRoute(draft, vaultId)) } }
    const entity = base ? await change(base, edited) : await create(edited)
    // Answers once the file has been written and read again.
    const after = entry && (await invoke('sshConfig.state'))
    const kept = after && (await invoke('entities.get', { id }))
    if (kept?.type === 'host' && Object.keys(outdoneErrors(entity, { saved: entity, kept }, after!)).length > 0) {
      setOutdone({ saved: entity, kept })
      rebase(kept)
      return setLinkVersion(linkedHost(after, id)?.version)
    }
    if (!host) onCreated?.(entity)
    onClose()
  }

  function change(stored: Host, draft: HostDraft): Promise<Host> {
    // The person has chosen to replace what is in the file, which must not get a copy of it.
    if (hasLinkConflict && live)
      return saveWritten(live, hostFromDraft(live, rebaseDraft(draft, opened, draftFrom(live))))
    return saveWritten(stored, hostFromDraft(stored, draft))
  }

  async function create(draft: HostDraft): Promise<Host> {
    const entity = hostFromDraft({ ...newRecord(vaultId, Date.now()), id, type: 'host' }, draft)
    await invoke('entities.save', { entity })
    return entity
  }

  /** What was edited goes on with a newer version. */
  function rebase(newer: Host): void {
    const stored = draftFrom(newer)
    setBase(newer)
    setOpened(stored)
    form.reset(stored)
    form.change(rebaseDraft(form.values, opened, stored))
  }

  function reload(): void {
    setLinkVersion(entry?.version)
    setLinkConflict(false)
    if (!live) return
    const draft = draftFrom(live)
    setBase(live)
    setOpened(draft)
    form.reset(draft)
    setAdvancedOpen(advancedHasContent(draft))
  }

  return {
    id,
    records,
    viewOnly,
    form,
    ...resolve(form.values),
    isAdvancedOpen,
    setAdvancedOpen,
    stored: live ?? base,
    // What has changed in the linked file is asked about when the form is saved.
    edit: base && !entry ? { opened: base, edited: hostFromDraft(base, form.values) } : undefined,
    link,
    entry,
    hasLinkConflict,
    reload,
  }
}

/** Fetches the tags again: an earlier save that failed may have created some of them. */
async function resolveTagIds({ tagIds, newTagNames }: HostDraft, vaultId: string): Promise<string[]> {
  if (newTagNames.length === 0) return tagIds
  const tags = (await invoke('entities.list', { type: 'tag', vaultId })).filter((row) => row.type === 'tag')
  const ids = new Set(tagIds)
  for (const name of newTagNames) {
    const entity = { ...newRecord(vaultId, Date.now()), type: 'tag', name } as const
    ids.add((findTag(tags, name) ?? (await invoke('entities.save', { entity }))).id)
  }
  return [...ids]
}

/** What a connection did without, and its host would have from the group in which it is saved. */
function ownWay(jump: readonly QuickAddress[], inherited: ResolvedHostConfig): Host['config'] {
  return {
    ...(inherited.sshPort.value !== SSH_PORT && { sshPort: SSH_PORT }),
    ...(inherited.hostChain.value?.length && jump.length === 0 && { hostChain: [] }),
    ...(inherited.proxy.value && { proxy: null }),
  }
}

/** The jump hosts of a connection that the host is made of, unless the person has chosen others. */
async function savedRoute({ jump, config }: HostDraft, vaultId: string): Promise<Pick<Host['config'], 'hostChain'>> {
  if (jump.length === 0 || config.hostChain) return {}
  return { hostChain: await invoke('hosts.saveJumpHosts', { vaultId, jump }) }
}

interface HostDraft extends ConfigDraft, Pick<Host, 'label' | 'address' | 'parentGroupId' | 'tagIds' | 'notes'> {
  /** Names that match no tag in the vault. Their tags are created when the host is saved. */
  newTagNames: readonly string[]
  jump: QuickAddress[]
  osOverride: OsId | null
}

function draftFrom(host: Partial<Host> & Pick<Host, 'parentGroupId'>): HostDraft {
  const { address = '', label = address, parentGroupId, tagIds = [], notes = '' } = host
  const osOverride = canonicalOsId(host.osOverride)
  return {
    label,
    address,
    parentGroupId,
    tagIds,
    notes,
    newTagNames: [],
    jump: [],
    osOverride,
    ...splitConfig(host.config),
  }
}

function hostFromDraft(base: Omit<Host, keyof HostDraft>, draft: HostDraft): Host {
  const { parentGroupId, notes, osOverride, tagIds } = draft
  const [label, address] = [draft.label.trim(), draft.address.trim()]
  const host: Host = { ...base, label, address, parentGroupId, tagIds, notes, config: joinConfig(draft) }
  if (osOverride) host.osOverride = osOverride
  else delete host.osOverride
  return host
}

function findTag(tags: readonly Tag[], name: string): Tag | undefined {
  return tags.find((tag) => tagKey(tag.name) === tagKey(name))
}

export function shownTagNames({ tagIds, newTagNames }: HostDraft, tags: readonly Tag[]): string[] {
  return [...tagIds.flatMap((id) => tags.find((tag) => tag.id === id)?.name ?? []), ...newTagNames]
}

/** Applies the complete list of names. Ids of unknown tags stay on the host. */
export function changeTags({ tagIds }: HostDraft, names: readonly string[], tags: readonly Tag[]) {
  const unseen = tagIds.filter((id) => !tags.some((tag) => tag.id === id))
  return {
    tagIds: [...new Set([...unseen, ...names.flatMap((name) => findTag(tags, name)?.id ?? [])])],
    newTagNames: names.filter((name) => !findTag(tags, name)),
  }
}

/** As in ssh, the first line for a setting applies, so a value that was written further down has no effect. */
function outdoneErrors(draft: Host, { saved, kept }: Record<'saved' | 'kept', Host>, link: SshConfigLinkState): Errors {
  const message = link.error ?? i18n.t('hosts:sshConfig.errors.outdone', { file: shortPath(link, link.path) })
  const textOf = ({ config, address }: Host, key: (typeof FILE_KEYS)[number] | 'address') => {
    // The file has no word for an empty route, and only one for both ways to forward the agent.
    if (key === 'agentForwarding') return String((config[key] ?? 'off') !== 'off')
    return String((key === 'address' ? address : config[key]) ?? '')
  }
  const refused = (['address', ...FILE_KEYS] as const).filter((key) => {
    return textOf(draft, key) === textOf(saved, key) && textOf(saved, key) !== textOf(kept, key)
  })
  return Object.fromEntries(refused.map((key) => [key, message]))
}

/**
 * Values that the linked ssh_config file cannot hold. Saving them would succeed, but the link would undo it a moment
 * later.
 */
function linkErrors(
  draft: HostDraft,
  opened: Pick<Host, 'id' | 'config'>,
  link: SshConfigLinkState | undefined,
): Errors {
  if (!link || draft.parentGroupId !== linkedGroupId(link)) return {}
  const entry = linkedHost(link, opened.id)
  if (entry?.readOnly) {
    const changed = FILE_KEYS.filter((key) => JSON.stringify(draft.config[key]) !== JSON.stringify(opened.config[key]))
    const message = i18n.t('hosts:sshConfig.errors.readOnly', { file: shortPath(link, entry.file) })
    return Object.fromEntries(changed.map((key) => [key, message]))
  }
  const label = draft.label.trim()
  if (isPattern(label)) return { label: i18n.t('hosts:sshConfig.errors.pattern') }
  const isTaken = link.hosts.some(({ hostId, alias, derived }) => alias === label && !derived && hostId !== opened.id)
  return isTaken ? { label: i18n.t('hosts:sshConfig.errors.taken') } : {}
}
