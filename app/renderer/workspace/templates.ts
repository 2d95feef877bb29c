/*
 * Saves tabs as workspace templates, opens them again, and tells whether a linked tab differs from
 * its saved form. link puts the template and a JSON snapshot on the tab, hasUnsavedChanges
 * compares that snapshot with the tab's present form, and updateTemplate writes the tab back and
 * links it anew. A template of several tabs opens without a link, because updating through a link
 * writes just one tab.
 */
import { useMemo } from 'react'
import type { EntityView } from '#contract/ipc/views/entities'
import { internalError } from '#core-model/errors'
import type { WorkspaceTab } from '#core-model/records/workspace'
import { invoke } from '../bridge.ts'
import { i18n } from '../i18n/i18n.ts'
import { newPersonalRecord, saveWritten, updateEntity } from '../state/entities.ts'
import { deleteRecords } from './deletion.ts'
import { leafIds } from './layout.ts'
import { isSavableTab, openWorkspaceTabs, toSavableWorkspaceTab, toWorkspaceTab } from './saved-tabs.ts'
import { useWorkspaceStatus } from './status.ts'
import { type Tab, findTab, mustTab, replaceTab, useTabsStore } from './tabs-store.ts'
import { tabs } from './tabs.ts'

type Template = EntityView<'workspace_template'>

/** Also links the tab to the new template. */
export async function saveTemplate(tabId: string, name: string): Promise<void> {
  // Taken before the wait, so what changes while the template is being saved counts as unsaved.
  const saved = toWorkspaceTab(tabId)
  link(tabId, await createTemplate(name, [saved]), saved)
}

export async function saveAllAsTemplate(name: string): Promise<void> {
  // Tabs that cannot be saved are left out, and it is an error only if none remains.
  const saved = useTabsStore.getState().tabs.flatMap(({ id }) => toSavableWorkspaceTab(id) ?? [])
  if (saved.length === 0) throw internalError('VALIDATION', 'No tabs can be saved')
  await createTemplate(name, saved)
}

/** A single tab stays linked to its template. */
export async function openTemplate(templateId: string): Promise<void> {
  const template = await readTemplate(templateId)
  const [first, ...others] = openWorkspaceTabs(template.tabs)
  if (!first) throw internalError('VALIDATION', 'Template has no panes')
  // The snapshot comes from the opened tab and not from the stored record, so that toWorkspaceTab
  // makes both sides of the later comparison.
  if (others.length === 0) link(first, template, toWorkspaceTab(first))
  tabs.activateTab(first)
}

/** Saves a linked tab to its template. */
export async function updateTemplate(tabId: string): Promise<void> {
  const { template } = mustTab(tabId)
  if (!template) throw internalError('NOT_FOUND', 'This tab is not linked to a template')
  const saved = toWorkspaceTab(tabId)
  link(tabId, await saveWritten(template, { ...template, tabs: [saved] }), saved)
}

export async function renameTemplate(template: Template, name: string): Promise<void> {
  await updateEntity(template, { ...template, name: name.trim() })
}

/** Its tabs are unlinked, so saving one asks for a name again. */
export async function deleteTemplate({ id, name }: Template): Promise<void> {
  if (!(await deleteRecords([id], i18n.t('common:actions.deleted', { name })))) return
  for (const tab of useTabsStore.getState().tabs)
    if (tab.template?.id === id) replaceTab({ ...tab, template: null, savedSnapshot: null })
}

function hasUnsavedChanges(tab: Tab): boolean {
  const { id, savedSnapshot } = tab
  // A tab without a snapshot has nothing to compare, and one that can no longer be saved counts as
  // changed.
  return savedSnapshot ? !isSavableTab(tab) || JSON.stringify(toWorkspaceTab(id)) !== savedSnapshot : false
}

/** Computed when the tab or one of its folders changes, not for every change of a status. */
export function useUnsavedChanges(tab: Tab): boolean {
  // A string is compared by value, so a status change that leaves the folders alone causes no
  // render. It is empty only without a snapshot, as a single pane without a folder still gives
  // [null].
  const folders = useWorkspaceStatus(({ panes }) =>
    tab.savedSnapshot ? JSON.stringify(leafIds(tab.layout).map((paneId) => panes[paneId]?.workFolder)) : '',
  )
  return useMemo(() => folders !== '' && hasUnsavedChanges(tab), [tab, folders])
}

async function createTemplate(name: string, saved: WorkspaceTab[]): Promise<Template> {
  const entity = { ...(await newPersonalRecord()), type: 'workspace_template' as const, name, tabs: saved }
  return (await invoke('entities.save', { entity })) as Template
}

async function readTemplate(id: string): Promise<Template> {
  const record = await invoke('entities.get', { id })
  if (record?.type !== 'workspace_template') throw new Error(i18n.t('errors:NOT_FOUND_record'))
  return record
}

/** The tab may have been closed while its template was being saved. */
function link(tabId: string, template: Template, saved: WorkspaceTab): void {
  const tab = findTab(tabId)
  // Unless its title is custom, the tab also takes the name of the template.
  if (tab) replaceTab({ ...tab, template, savedSnapshot: JSON.stringify(saved) })
}
