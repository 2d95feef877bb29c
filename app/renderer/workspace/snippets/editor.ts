import { create } from 'zustand'

export interface SnippetEditorRequest {
  /** Null for a new one. */
  snippetId: string | null
  /** Where a new one goes. */
  packageId?: string | null
  /** Gets the keyboard back when the editor closes. */
  returnPaneId?: string
}

/** What the snippet editor of this window is open for. */
export const useSnippetEditor = create<{ request: SnippetEditorRequest | null }>(() => ({ request: null }))

export const openSnippetEditor = (request: SnippetEditorRequest): void => useSnippetEditor.setState({ request })
export const closeSnippetEditor = (): void => useSnippetEditor.setState({ request: null })
