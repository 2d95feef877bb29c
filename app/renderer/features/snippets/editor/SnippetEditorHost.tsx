/*
 * Opens the snippet editor whenever a request is present, and loads its code at that moment.
 * `Editor` turns the request into data: it finds the snippet in the live list, remembers its last
 * known version and notices when it is deleted. Closing clears the request and, if a pane was
 * named, returns the focus to its terminal.
 */
import { useEffect, useState } from 'react'
import { Loading, lazyNamed } from '../../../frame/lazy.ts'
import { requestIntent } from '../../../state/intents.ts'
import { useSnippetsList } from '../../../state/entities.ts'
import { useEntities } from '../../../state/queries.ts'
import { focusTerminal } from '../../../workspace/runtime/runtimes.ts'
import { type SnippetEditorRequest, closeSnippetEditor, useSnippetEditor } from '../../../workspace/snippets/editor.ts'

const SnippetEditor = lazyNamed(() => import('./SnippetEditor.tsx'), 'SnippetEditor')

/** The snippet editor, which opens over any screen. */
export function SnippetEditorHost() {
  // The snippet id is the key below, so a request for another snippet mounts a new editor and no
  // typed text carries over.
  const { request } = useSnippetEditor()
  return (
    request && (
      <Loading>
        <Editor key={request.snippetId} request={request} />
      </Loading>
    )
  )
}

function Editor({ request }: { request: SnippetEditorRequest }) {
  const { snippetId, packageId = null, returnPaneId } = request
  const snippets = useSnippetsList()
  const packages = useEntities('snippet_package')
  const stored = snippets.data?.find(({ id }) => id === snippetId)
  const [snippet, setSnippet] = useState(stored)
  // Follows newer versions while rendering, and stops once both are the same object. After a
  // deletion `stored` is undefined, so the last version stays available to the editor.
  if (stored && stored !== snippet) setSnippet(stored)
  // A missing snippet counts as deleted once no fetch is running, since a list that is being
  // refreshed may not contain it yet. A null id means a new snippet, which cannot be gone.
  const isGone = snippetId !== null && !stored && !snippets.isFetching
  useEffect(() => {
    // The snippet was never found, so there is no typed text to keep and the request is dropped.
    if (isGone && !snippet) closeSnippetEditor()
  }, [isGone, snippet])
  if ((snippetId !== null && !snippet) || packages.isPending) return null

  function close(): void {
    closeSnippetEditor()
    // One frame later, after the closing panel has restored the focus.
    if (returnPaneId) requestAnimationFrame(() => focusTerminal(returnPaneId))
  }
  return (
    <SnippetEditor
      snippet={snippet}
      isGone={isGone}
      packageId={packageId}
      packages={packages.data ?? []}
      onSaved={(id) => {
        // With a return pane the focus goes back to the terminal. Otherwise the snippets screen is
        // asked to select the saved snippet.
        close()
        if (!returnPaneId) requestIntent('snippets', { select: id })
      }}
      onClose={close}
    />
  )
}
