/*
 * Shows one snippet with the buttons that fit its kind and sends it to the pane. Each button and
 * the double click go through `act`, which first asks for variables if the script has some, and
 * then either sends the snippet or passes a request for all panes to the parent. The `values`
 * state decides between these two steps: it is undefined until the fields are shown and again
 * after a successful action.
 */
import { useState } from 'react'
import { useTranslation } from 'react-i18next'
import { Button } from '../../../kit/controls/Button.tsx'
import { notifyError } from '../../../workspace/notices.ts'
import type { TerminalPane } from '../../../workspace/panes.ts'
import { openSnippetEditor } from '../../../workspace/snippets/editor.ts'
import {
  type SendMode,
  type Snippet,
  type SnippetValues,
  hasVariables,
  isCommand,
  isMacro,
  isNote,
  runInAllRequest,
  sendSnippet,
} from '../../../workspace/snippets/sending.ts'
import type { RunInAllRequest } from '../../../workspace/snippets/typing.ts'
import { useIsConnected } from '../../../workspace/status.ts'
import { VariableFields, defaultValues } from '../../../workspace/snippets/VariableFields.tsx'

interface SnippetItemProps {
  snippet: Snippet
  pane: TerminalPane | undefined
  onRunInAll: (request: RunInAllRequest) => void
}

/** For a script with variables, the first click shows their fields, and the second one runs it. */
export function SnippetItem({ snippet, pane, onRunInAll }: SnippetItemProps) {
  const { t } = useTranslation(['terminal', 'macro'])
  const [values, setValues] = useState<SnippetValues>()
  const isConnected = useIsConnected(pane?.paneId)
  // Null without a pane or a connection. The buttons for this pane are then disabled, but a double
  // click still reaches `sendSnippet` with the null target.
  const target = (isConnected && pane?.paneId) || null
  const { id: snippetId, name, script } = snippet

  async function act(action: SendMode | 'runInAll'): Promise<void> {
    // The first click only fills in the defaults, whatever the action was. The second click
    // decides what happens: "Paste" and then "Run" runs the script. Without variables, `values`
    // stays undefined and the first click already acts.
    if (!values && hasVariables(script)) return setValues(defaultValues(script))
    // Nothing is sent here; the parent gets the finished request and shows its confirmation.
    if (action === 'runInAll') onRunInAll(await runInAllRequest(snippet, values ?? {}))
    else await sendSnippet(snippet, action, values ?? {}, target)
    // Reached only if nothing above threw, so after a failure the fields stay open with what was
    // typed. For `runInAll` they close as soon as the request is handed over, before it is
    // confirmed.
    setValues(undefined)
  }
  // Event handlers do not wait for promises, so a failure has to be caught here to be reported.
  const acts = (action: SendMode | 'runInAll') => () => void act(action).catch(notifyError)
  const edit = () => openSnippetEditor({ snippetId, ...(pane && { returnPaneId: pane.paneId }) })

  return (
    <div role="group" aria-label={name} className="rounded-lg px-1.5 pb-1 hover:bg-hover">
      <div onDoubleClick={acts(isNote(snippet) ? 'paste' : 'run')} className="pt-2 pb-1">
        <p className="truncate font-semibold">{name}</p>
        <p title={script} className="truncate font-mono text-sm text-muted">
          {script}
        </p>
      </div>
      {values && (
        <div className="py-1.5">
          <VariableFields script={script} values={values} onChange={setValues} />
        </div>
      )}
      <div className="-ml-1.5 flex flex-wrap *:h-6 *:px-1.5">
        {isMacro(snippet) ? (
          <Button variant="link" size="sm" disabled={!target} onClick={acts('run')}>
            {t('macro:run')}
          </Button>
        ) : (
          <>
            {isCommand(snippet) && (
              <Button variant="link" size="sm" disabled={!target} onClick={acts('run')}>
                {t('snippets.run')}
              </Button>
            )}
            <Button variant="text" size="sm" disabled={!target} onClick={acts('paste')}>
              {t('snippets.paste')}
            </Button>
            {isCommand(snippet) && (
              <Button variant="text" size="sm" onClick={acts('runInAll')}>
                {t('snippets.runAll')}
              </Button>
            )}
          </>
        )}
        <Button variant="text" size="sm" aria-label={t('snippets.editNamed', { name })} onClick={edit}>
          {t('snippets.edit')}
        </Button>
      </div>
    </div>
  )
}
