/*
 * Holds the state behind an open host editor: the typed draft, the copy it started from, the
 * stored version it replaces and the ssh_config version it was read against. The draft is resolved
 * against the vault's records to give its effective values and errors. Saving first compares the
 * linked file's version, then settles the tags, then writes the host and closes the editor. If the
 * stored host or the file changes meanwhile, the caller chooses between keeping the draft and
 * loading the stored version.
 */
import { useState } from 'react'
import type { EntityView } from '#contract/ipc/views/entities'
import { newRecord } from '#core-model/base'
import type { Host } from '#core-model/hosts/hosts'
import { newId } from '#core-model/ids'
import { invoke } from '../../../../bridge.ts'
import { i18n } from '../../../../i18n/i18n.ts'
import { useSubmit } from '../../../../kit/forms/submit.ts'
import { announceFailure } from '../../../../kit/layers/toast.ts'
import { useViewOnly } from '../../../../state/entities.ts'
import { linkedHost, useSshConfigLink } from '../../../../state/ssh-config-link.ts'
import type { HostsDialogProps } from '../../screen/dialog-props.ts'
import { resolveDraft, useEditorRecords } from '../config/records.ts'
import { chainError } from '../config/validation.ts'
import { type HostDraft, draftFrom, findTag, hostDraftErrors, hostFromDraft, newDraft } from './draft.ts'
import { linkErrors } from './link-errors.ts'

export type HostEditorProps = Omit<HostsDialogProps<'hostEditor'>, 'library'>
export type HostEditing = ReturnType<typeof useHostEditing>

/** The draft of an open host editor, its conflicts with the stored host and the ssh_config file, and saving. */
export function useHostEditing({ host, place, prefill, onClose }: HostEditorProps) {
  const vaultId = host?.vaultId ?? place.vaultId
  const records = useEditorRecords(vaultId)
  const viewOnly = useViewOnly(vaultId)
  // Fixed for the life of the editor, so a new host that is saved again after a failure keeps its
  // id instead of becoming a second host.
  const [id] = useState(() => host?.id ?? newId())
  const [pristine, setPristine] = useState(() => (host ? draftFrom(host) : newDraft(place.parentGroupId, prefill)))
  const [draft, setDraft] = useState(pristine)

  const live = records.hosts.get(id)
  /** The stored version that the draft replaces. */
  const [base, setBase] = useState(host)
  const link = useSshConfigLink()
  const entry = linkedHost(link, id)
  const [linkVersion, setLinkVersion] = useState(entry?.version)
  // The link state may arrive after the first render. The first version seen is adopted, and later
  // ones are left alone, because save() detects a changed file by comparing with it.
  if (entry && linkVersion === undefined) setLinkVersion(entry.version)
  const [hasLinkConflict, setLinkConflict] = useState(false)

  const { inherited, effective } = resolveDraft(records, { ...draft, id, vaultId })
  const errors = {
    ...hostDraftErrors(draft),
    hostChain: chainError(id, effective.hostChain.value ?? [], records.hosts),
    ...linkErrors(draft, { id, config: pristine.config }, link),
  }

  const { submit, isBusy, error } = useSubmit(!viewOnly, () =>
    save().catch(announceFailure(i18n.t('hosts:editor.errors.saveFailed'))),
  )

  async function save(): Promise<void> {
    // Saving again after the question was shown is the person's answer.
    if (entry && !hasLinkConflict) {
      // Asks again instead of using the rendered state, which may lag behind the file. On a
      // mismatch nothing is written and the question is shown.
      const now = linkedHost(await invoke('sshConfig.state'), id)
      if (now && now.version !== linkVersion) return setLinkConflict(true)
    }
    setLinkConflict(false)
    // Tags come before the host, because the host stores their ids.
    const tagIds = await resolveTagIds(draft, vaultId)
    // A host deleted meanwhile is written again from the version in base, and a new one starts
    // from a fresh record.
    const record = live ?? base ?? ({ ...newRecord(vaultId, Date.now()), id, type: 'host' } as const)
    const entity = { ...hostFromDraft(record, draft, tagIds), updatedAt: Date.now() }
    await invoke('entities.save', { entity, approve: true })
    onClose()
  }

  // Makes the versions seen now the baseline and leaves the draft alone. For a deleted host base
  // stays as it was, so the staleness remains 'deleted'.
  function keepMine(): void {
    setBase(live ?? base)
    setLinkVersion(entry?.version)
    setLinkConflict(false)
  }

  // Without a stored version there is nothing to load, so the draft survives.
  function reload(): void {
    keepMine()
    if (!live) return
    setPristine(draftFrom(live))
    setDraft(draftFrom(live))
  }

  return {
    id,
    records,
    viewOnly,
    draft,
    change: (patch: Partial<HostDraft>) => setDraft((before) => ({ ...before, ...patch })),
    isDirty: !viewOnly && JSON.stringify(draft) !== JSON.stringify(pristine),
    inherited,
    effective,
    errors,
    stored: live ?? base,
    staleness: base && !viewOnly && !isBusy ? stalenessOf(base, live) : undefined,
    link,
    entry,
    hasLinkConflict,
    keepMine,
    reload,
    submit,
    isBusy,
    error,
  }
}

/**
 * Not asked during a save, whose own new updatedAt would look like a change by someone else.
 */
function stalenessOf(base: Host, live: EntityView<'host'> | undefined): 'deleted' | 'changed' | undefined {
  if (!live) return 'deleted'
  return live.updatedAt === base.updatedAt ? undefined : 'changed'
}

/** Fetches the tags again: an earlier save that failed may have created some of them. */
async function resolveTagIds({ tagIds, newTagNames }: HostDraft, vaultId: string): Promise<string[]> {
  if (newTagNames.length === 0) return tagIds
  const tags = (await invoke('entities.list', { type: 'tag', vaultId })).filter((row) => row.type === 'tag')
  // A set, so a typed name that matches an already chosen tag does not add its id twice.
  const ids = new Set(tagIds)
  for (const name of newTagNames) {
    const entity = { ...newRecord(vaultId, Date.now()), type: 'tag', name } as const
    ids.add((findTag(tags, name) ?? (await invoke('entities.save', { entity }))).id)
  }
  return [...ids]
}
