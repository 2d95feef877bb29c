/*
 * Builds the form values of a group editor from a group that may be only partly filled in, and
 * collects one error per field. The parent and the jump hosts are both tested against the group
 * tree, because a group must neither lie inside itself nor connect through a host that it
 * contains.
 */
import type { Group } from '#core-model/hosts/hosts'
import { validateGroupParent } from '#core-model/records/entity-rules'
import { i18n } from '../../../../i18n/i18n.ts'
import { errorText } from '../../../../validation/error-text.ts'
import { validateName } from '../../../../validation/fields.ts'
import { type ConfigDraft, splitConfig } from '../config/draft.ts'
import type { EditorRecords } from '../config/records.ts'
import { type Errors, chainError, configErrors } from '../config/validation.ts'
import { type CloudDraft, initialCloudDraft } from './cloud.ts'

export interface GroupDraft extends ConfigDraft, Pick<Group, 'name' | 'parentGroupId'> {
  cloud: CloudDraft
}

export function groupDraftFrom(group: Partial<Group> & Pick<Group, 'parentGroupId'>): GroupDraft {
  const { name = '', parentGroupId, config, cloudSync } = group
  return { name, parentGroupId, cloud: initialCloudDraft(cloudSync), ...splitConfig(config) }
}

export function groupDraftErrors(id: string, draft: GroupDraft, { groups, hosts }: EditorRecords): Errors {
  // Any group that is refused as this group's parent counts as lying inside it.
  const isInside = (groupId: string | null) => !validateGroupParent(id, groupId, groups).ok
  const chain = draft.config.hostChain ?? []
  // A hop that is missing from the records is treated as a host without a group, and is left to
  // the general chain check below.
  const leadsThroughItself = chain.some((hop) => isInside(hosts.get(hop)?.parentGroupId ?? null))
  return {
    ...configErrors(draft),
    name: errorText(validateName(draft.name)),
    parent: isInside(draft.parentGroupId) ? i18n.t('hosts:editor.errors.groupCycle') : undefined,
    hostChain: leadsThroughItself ? i18n.t('hosts:editor.chainGroupHost') : chainError(id, chain, hosts),
  }
}
