/*
 * Lists past commands from `history.list` and puts a chosen one into the given terminal. A query
 * keyed by host loads the records, and a virtual list shows them in rows with paste, run and save
 * actions. Paste, run and a double click go through `insert`, which needs a pane and a connection,
 * and then through `typeCommand`. That either types the text or opens the paste dialog. Saving
 * only opens a dialog, so it works without a connection.
 */
import { useQuery } from '@tanstack/react-query'
import { useTranslation } from 'react-i18next'
import { invoke } from '../../../bridge.ts'
import { Button } from '../../../kit/controls/Button.tsx'
import { VirtualList } from '../../../kit/screens/VirtualList.tsx'
import { openDialog } from '../../../workspace/dialogs.ts'
import { type TerminalPane, hostIdOf } from '../../../workspace/panes.ts'
import { handleInput, insertText } from '../../../workspace/runtime/input.ts'
import { useIsConnected } from '../../../workspace/status.ts'
import { pasteGuard } from '../../../workspace/terminal/paste-guard.ts'

const ROW_HEIGHT = 60

/** The commands of the pane's host, newest first; without a saved host, those of all hosts. */
export function HistorySection({ pane }: { pane: TerminalPane | undefined }) {
  const { t } = useTranslation('terminal')
  const isConnected = useIsConnected(pane?.paneId)
  // No pane and a pane without a host id both end as `undefined`, so they share one query key and
  // one request without a host.
  const hostId = (pane && hostIdOf(pane)) ?? undefined
  const { data: records = [], isPending } = useQuery({
    queryKey: ['entities', 'command_history', 'side', hostId],
    // `filter` makes a new array, so the in-place `sort` does not reorder the array that `invoke`
    // returned.
    queryFn: async () =>
      (await invoke('history.list', { kind: 'command', hostId }))
        .filter((record) => record.type === 'command_history')
        .sort((a, b) => b.executedAt - a.executedAt),
  })
  // The double click has no disabled state as the buttons have, so this check is what stops it
  // while disconnected.
  const insert = (command: string, run: boolean) => pane && isConnected && typeCommand(pane.paneId, command, run)

  return (
    <VirtualList
      items={records}
      estimateSize={ROW_HEIGHT}
      className="px-1.5"
      empty={!isPending && <p className="px-1.5 text-muted">{t('history.empty')}</p>}
      renderItem={({ command }) => (
        <div role="group" aria-label={command} className="rounded-lg px-1.5 pb-1 hover:bg-hover">
          <p
            title={command}
            onDoubleClick={() => insert(command, true)}
            className="truncate pt-2 pb-1 font-mono text-sm"
          >
            {command}
          </p>
          <div className="-ml-1.5 flex *:h-6 *:px-1.5 *:text-muted">
            <Button variant="text" size="sm" disabled={!isConnected} onClick={() => insert(command, false)}>
              {t('snippets.paste')}
            </Button>
            <Button variant="text" size="sm" disabled={!isConnected} onClick={() => insert(command, true)}>
              {t('snippets.run')}
            </Button>
            <Button variant="text" size="sm" onClick={() => openDialog({ kind: 'saveSnippet', script: command })}>
              {t('history.saveAsSnippet')}
            </Button>
          </div>
        </div>
      )}
    />
  )
}

/** A command with several lines is pasted after a confirmation and never typed, because each line end would run it. */
function typeCommand(paneId: string, command: string, run: boolean): void {
  // A false result leads to the dialog, which is not told about `run`: "Run" on such a command
  // asks first, just as "Paste" does. Otherwise the text goes in first and the carriage return
  // follows as separate input.
  if (!insertText(paneId, command)) {
    const { sanitized: text, lineCount, byteLength } = pasteGuard(command)
    openDialog({ kind: 'paste', paneId, text, lineCount, byteLength })
  } else if (run) handleInput(paneId, '\r', 'inserted')
}
