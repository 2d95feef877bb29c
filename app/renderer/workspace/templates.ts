import { useMemo } from 'react'
import { VelmarchError } from '#core-model/errors'
import type { WorkspaceTab, WorkspaceTemplate } from '#core-model/records/workspace'
import { invoke } from '../bridge.ts'
import { newPersonalRecord, updateEntity } from '../state/entities.ts'
import { leafIds } from './layout.ts'
import { isSavableTab, openWorkspaceTabs, toSavableWorkspaceTab, toWorkspaceTab } from './saved-tabs.ts'
import { useWorkspaceStatus } from './status.ts'
import { type Tab, findTab, mustTab, replaceTab, useTabsStore } from './tabs-store.ts'
import { tabs } from './tabs.ts'

/** Also links the tab to the new template. */
export async function saveTemplate(tabId: string, name: string): Promise<void> {
  const saved = toWorkspaceTab(tabId)
  link(tabId, await createTemplate(name, [saved]), saved)
}

export async function saveAllAsTemplate(name: string): Promise<void> {
  const saved = useTabsStore.getState().tabs.flatMap(({ id }) => toSavableWorkspaceTab(id) ?? [])
  if (saved.length === 0) throw new VelmarchError('VALIDATION', 'No tabs can be saved')
  await createTemplate(name, saved)
}

/** A single tab stays linked to its template. */
export async function openTemplate(templateId: string): Promise<void> {
  const [first, ...others] = openWorkspaceTabs((await readTemplate(templateId)).tabs)
  if (!first) throw new VelmarchError('VALIDATION', 'Template has no panes')
  if (others.length === 0) link(first, templateId, toWorkspaceTab(first))
  tabs.activateTab(first)
}

/** Saves a linked tab to its template. */
export async function updateTemplate(tabId: string): Promise<void> {
  const { templateId } = mustTab(tabId)
  if (!templateId) throw new VelmarchError('NOT_FOUND', 'This tab is not linked to a template')
  const saved = toWorkspaceTab(tabId)
  await changeTemplate(templateId, { tabs: [saved] })
  link(tabId, templateId, saved)
}

export const renameTemplate = (templateId: string, name: string): Promise<void> =>
  changeTemplate(templateId, { name: name.trim() })

/** Its tabs are unlinked, so saving one asks for a name again. */
export async function deleteTemplate(templateId: string): Promise<void> {
  await invoke('entities.delete', { ids: [templateId] })
  for (const tab of useTabsStore.getState().tabs)
    if (tab.templateId === templateId) replaceTab({ ...tab, templateId: null, savedSnapshot: null })
}

function hasUnsavedChanges(tab: Tab): boolean {
  const { id, savedSnapshot } = tab
  return savedSnapshot ? !isSavableTab(tab) || JSON.stringify(toWorkspaceTab(id)) !== savedSnapshot : false
}

/** Computed when the tab or one of its folders changes, not for every change of a status. */
export function useUnsavedChanges(tab: Tab): boolean {
  const folders = useWorkspaceStatus(({ panes }) =>
    tab.savedSnapshot ? JSON.stringify(leafIds(tab.layout).map((paneId) => panes[paneId]?.workFolder)) : '',
  )
  return useMemo(() => folders !== '' && hasUnsavedChanges(tab), [tab, folders])
}

async function createTemplate(name: string, saved: WorkspaceTab[]): Promise<string> {
  const record = await newPersonalRecord()
  await invoke('entities.save', { entity: { ...record, type: 'workspace_template', name, tabs: saved } })
  return record.id
}

async function changeTemplate(id: string, change: Partial<Pick<WorkspaceTemplate, 'name' | 'tabs'>>): Promise<void> {
  await updateEntity({ id, type: 'workspace_template' }, (newest) => ({ ...newest, ...change }))
}

async function readTemplate(id: string): Promise<WorkspaceTemplate> {
  const record = await invoke('entities.get', { id })
  if (record?.type !== 'workspace_template') throw new VelmarchError('NOT_FOUND', `No workspace template ${id}`)
  return record
}

/** The tab may have been closed while its template was being saved. */
function link(tabId: string, templateId: string, saved: WorkspaceTab): void {
  const tab = findTab(tabId)
  if (tab) replaceTab({ ...tab, templateId, savedSnapshot: JSON.stringify(saved) })
}
