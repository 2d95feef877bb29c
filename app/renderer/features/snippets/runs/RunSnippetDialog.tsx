import { useState } from 'react'
import { useTranslation } from 'react-i18next'
import { type Snippet, type SnippetValues, hasVariables } from '../../../workspace/snippets/sending.ts'
import { VariablesDialog } from '../VariablesDialog.tsx'
import { RunOnHostsDialog } from './RunOnHostsDialog.tsx'
import { RunResultsDialog } from './RunResultsDialog.tsx'

interface RunSnippetDialogProps {
  snippet: Snippet
  hostIds: readonly string[]
  onClose: () => void
}

/** Runs a snippet on hosts that were chosen before it. */
export function RunSnippetDialog({ snippet, hostIds, onClose }: RunSnippetDialogProps) {
  const { t } = useTranslation('snippets')
  const [values, setValues] = useState<SnippetValues | undefined>(hasVariables(snippet.script) ? undefined : {})
  const [runId, setRunId] = useState<string>()
  if (runId) return <RunResultsDialog runId={runId} onClose={onClose} />
  if (values)
    return <RunOnHostsDialog snippet={snippet} values={values} hostIds={hostIds} onRun={setRunId} onClose={onClose} />
  return (
    <VariablesDialog
      snippet={snippet}
      submitLabel={t('actions.runOnHosts')}
      onSubmit={async (filled) => setValues(filled)}
      onClose={onClose}
    />
  )
}
