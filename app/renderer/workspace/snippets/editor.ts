import { create } from 'zustand'

export interface SnippetEditorRequest {
  /** Null for a new snippet. */
  snippetId: string | null
  /** The package of a new snippet. */
  packageId?: string | null
  /** The pane to focus when the editor closes. */
  returnPaneId?: string
}

/** The request for which this window's snippet editor is open. */
export const useSnippetEditor = create<{ request: SnippetEditorRequest | null }>(() => ({ request: null }))

export const openSnippetEditor = (request: SnippetEditorRequest): void => useSnippetEditor.setState({ request })
export const closeSnippetEditor = (): void => useSnippetEditor.setState({ request: null })
