import { create } from 'zustand'
import type { ImportPreviewView } from '#contract/ipc/views/data'
import type { SnippetApproval } from '#contract/ipc/views/fleet'
import type { QuickTarget } from '#core-model/connect/session-request'
import type { FileExtra } from '#core-model/records/file-extras'
import type { TypingProblem } from '#core-model/terminal/prompt'
import { i18n } from '../i18n/i18n.ts'
import { acceptUnlessBusy } from '../kit/layers/offers.ts'

/** The dialogs of the workspace. A feature adds its kind here, and provides the component through `registerDialog`. */
export type WorkspaceDialog =
  /** Null saves all tabs. */
  | { kind: 'saveTemplate'; tabId: string | null }
  | { kind: 'templates' }
  | { kind: 'serial' }
  | { kind: 'shortcuts' }
  | { kind: 'connLog'; paneId: string }
  | { kind: 'record'; paneId: string; sessionId: string; title: string }
  | { kind: 'saveSnippet'; script: string }
  | { kind: 'sharedSnippet'; name: string; script: string; approval: SnippetApproval; proceed: () => void }
  | { kind: 'telnetWarning'; hostId: string; label: string; proceed: () => void }
  /** `insert` is set for a saved text, which does not come from the clipboard. */
  | { kind: 'paste'; paneId: string; text: string; lineCount: number; byteLength: number; insert?: () => void }
  | { kind: 'typeAnyway'; paneId: string; text: string; problem: TypingProblem; proceed: () => void }
  /** `bracketed`: the program accepts several lines as one paste. */
  | {
      kind: 'aiInsert'
      paneId: string
      text: string
      firstLine: string
      lineCount: number
      byteLength: number
      bracketed: boolean
    }
  | { kind: 'osc52'; paneId: string; text: string }
  | { kind: 'link'; url: string }
  | { kind: 'upload'; paneId: string; files: File[]; reason: 'many' | 'large'; bytes: number }
  /** `asking` has the panes that ask for a password, and `withheld` what only they have got, if that is not the whole tab. */
  | { kind: 'broadcast'; paneId: string; asking: string[]; others: string[]; data: string; withheld?: string }
  | { kind: 'share'; paneId: string; sessionId: string }
  | { kind: 'joinShare' }
  /** `sharing` is set if other people will see the hosts. `answer` gets the ids of the allowed extras. */
  | {
      kind: 'confirmImport'
      /** What the import brings, and what it has to leave out. */
      hosts?: ImportPreviewView['draft']['hosts']
      warnings?: ImportPreviewView['draft']['warnings']
      extras: readonly FileExtra[]
      /** The file has nothing else. */
      isOnlyExtras?: boolean
      sharing?: { vaultName: string; count: number }
      answer: (allowed: string[] | undefined) => void
    }
  | { kind: 'saveHost'; paneId: string; target: QuickTarget }

export type DialogOf<Kind extends WorkspaceDialog['kind']> = Extract<WorkspaceDialog, { kind: Kind }>

/** Shown one at a time, oldest first. */
export const useWorkspaceDialogs = create<{ dialogs: WorkspaceDialog[] }>(() => ({ dialogs: [] }))

export function openDialog(dialog: WorkspaceDialog): void {
  useWorkspaceDialogs.setState(({ dialogs }) => ({ dialogs: [...dialogs, dialog] }))
}

/** For a dialog with a shortcut, which may be held down or pressed again while the dialog is open. */
export function openOnce(dialog: WorkspaceDialog): void {
  if (!useWorkspaceDialogs.getState().dialogs.some(({ kind }) => kind === dialog.kind)) openDialog(dialog)
}

export function closeDialog(dialog: WorkspaceDialog): void {
  useWorkspaceDialogs.setState(({ dialogs }) => ({ dialogs: dialogs.filter((other) => other !== dialog) }))
}

/** Undefined if the person declines the import. */
export function askToImport(
  question: Omit<DialogOf<'confirmImport'>, 'kind' | 'answer'>,
): Promise<string[] | undefined> {
  return new Promise((answer) =>
    // The file may have taken a while to read.
    acceptUnlessBusy({
      title: i18n.t('settings:importExport.confirmTitle'),
      label: i18n.t('common:actions.answer'),
      accept: () => openDialog({ kind: 'confirmImport', ...question, answer }),
      dismiss: () => answer(undefined),
    }),
  )
}

/** A program may send many requests: a pane has one such question, with the newest text. */
export function askToCopy(paneId: string, text: string): void {
  const { dialogs } = useWorkspaceDialogs.getState()
  const dialog: WorkspaceDialog = { kind: 'osc52', paneId, text }
  const at = dialogs.findIndex((other) => other.kind === 'osc52' && other.paneId === paneId)
  useWorkspaceDialogs.setState({ dialogs: at < 0 ? [...dialogs, dialog] : dialogs.with(at, dialog) })
}

export function closeDialogsOf(paneId: string): void {
  const { dialogs } = useWorkspaceDialogs.getState()
  for (const dialog of dialogs) if ('paneId' in dialog && dialog.paneId === paneId) closeDialog(dialog)
}

const ABOUT_SHELL: readonly WorkspaceDialog['kind'][] = ['osc52', 'paste', 'typeAnyway', 'aiInsert', 'upload']

/** For a shell that has ended. An answer would reach the next one in the pane, which has not asked. */
export function closeQuestionsOfShell(paneId: string): void {
  const { dialogs } = useWorkspaceDialogs.getState()
  for (const dialog of dialogs)
    if (ABOUT_SHELL.includes(dialog.kind) && 'paneId' in dialog && dialog.paneId === paneId) closeDialog(dialog)
}
