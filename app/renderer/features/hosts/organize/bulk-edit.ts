import type { BulkHostEdit } from '#contract/ipc/views/entities'
import { isPortText } from '../../../validation/fields.ts'
import { INHERIT, NONE } from '../editor/config/fields.ts'
import { TOP_LEVEL } from './target-groups.ts'

/** Values of the pickers that are no record ids. */
export const LEAVE = '__leave__'
export const SET = '__set__'

type TagChange = 'add' | 'remove'
export type Coverage = 'all' | 'some' | 'none'

export interface BulkChoices {
  /** In the order in which they were first changed. */
  tags: ReadonlyMap<string, TagChange>
  identity: string
  portMode: typeof LEAVE | typeof INHERIT | typeof SET
  port: string
  group: string
}

export const UNCHANGED: BulkChoices = { tags: new Map(), identity: LEAVE, portMode: LEAVE, port: '', group: LEAVE }

export const isPortInvalid = ({ portMode, port }: BulkChoices): boolean => portMode === SET && !isPortText(port)

/** Cycles through leave, add and remove. Skips add if every host already has the tag. */
export function stepTag(tags: BulkChoices['tags'], tagId: string, coverage: Coverage): BulkChoices['tags'] {
  const stepped = new Map(tags)
  const change = tags.get(tagId)
  if (change === 'remove') stepped.delete(tagId)
  else stepped.set(tagId, change === 'add' || coverage === 'all' ? 'remove' : 'add')
  return stepped
}

/** Contains only what changes. */
export function editOf({ tags, identity, portMode, port, group }: BulkChoices): BulkHostEdit {
  const edit: BulkHostEdit = {}
  for (const [tagId, change] of tags) (edit[`${change}TagIds`] ??= []).push(tagId)
  if (identity !== LEAVE) edit.identityId = identity === INHERIT ? 'inherit' : identity === NONE ? null : identity
  if (portMode === INHERIT) edit.sshPort = 'inherit'
  if (portMode === SET && isPortText(port)) edit.sshPort = Number(port)
  if (group !== LEAVE) edit.parentGroupId = group === TOP_LEVEL ? null : group
  return edit
}
