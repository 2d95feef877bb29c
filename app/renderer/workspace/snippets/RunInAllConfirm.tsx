/*
 * Lists the connected terminals, finds out for each whether the script can be typed there, and on
 * confirmation types it into those that are free. Two queries supply the rendered texts and the
 * typing problems as arrays in the order of `targets`, so one index joins a terminal, its text and
 * its problem. Both are keyed by the pane ids and start over when the list of terminals changes.
 */
import { useQuery } from '@tanstack/react-query'
import { useTranslation } from 'react-i18next'
import { messageOf } from '#core-model/errors'
import { CodeBlock } from '../../kit/display/CodeBlock.tsx'
import { HelpText } from '../../kit/display/HelpText.tsx'
import { ConfirmDialog } from '../../kit/layers/ConfirmDialog.tsx'
import { reportError, toast } from '../../kit/layers/toast.ts'
import { typingProblemOf } from '../runtime/input.ts'
import { useConnectedPanes } from '../status.ts'
import { useTabsStore } from '../tabs-store.ts'
import type { RunInAllRequest } from './sending.ts'
import { connectedTerminals } from './targets.ts'
import { typeIntoEach } from './typing.ts'

const PROBLEMS_MS = 1000

/** Asks before a script is run in every terminal of the window. */
export function RunInAllConfirm({ run, onClose }: { run: RunInAllRequest | undefined; onClose: () => void }) {
  const { t } = useTranslation(['snippets', 'terminal'])
  // Re-renders when terminals connect or close, which changes the list.
  useTabsStore(({ panes }) => panes)
  useConnectedPanes()
  const targets = run ? connectedTerminals() : []
  const paneIds = targets.map(({ paneId }) => paneId)
  const isOpen = run !== undefined
  const { data: texts } = useQuery({
    queryKey: ['snippets.render', paneIds],
    // One refused text must not discard the others, so each result is kept as fulfilled or
    // rejected at its pane's index.
    queryFn: () => Promise.allSettled(paneIds.map((paneId) => run!.render(paneId))),
    enabled: isOpen,
    gcTime: 0,
  })
  const { data: problems } = useQuery({
    queryKey: ['session.typingProblem', paneIds],
    queryFn: () => Promise.all(paneIds.map(typingProblemOf)),
    enabled: isOpen,
    gcTime: 0,
    // A line may be started or finished while the question is open.
    refetchInterval: PROBLEMS_MS,
  })
  // Stays below the hooks, which React needs to run in the same order on every render.
  if (!run) return null

  /** Why nothing is run there. A host's name or address may be refused as a part of the script. */
  function reasonAt(at: number): string | undefined {
    // A refused text takes precedence over a typing problem. The result is also undefined while
    // the answers are loading, so it does not prove by itself that a terminal is free.
    const text = texts?.[at]
    if (text?.status === 'rejected') return messageOf(text.reason)
    return problems?.[at] ? t(`terminal:typing.problem.${problems[at]}`) : undefined
  }
  // Counts a terminal only when both answers are there. Of three terminals, one with a refused
  // text and one with a typing problem, one is left; while either query is loading the count is 0
  // and the button is disabled.
  const free = targets.flatMap(({ paneId }, at) => {
    const text = texts?.[at]
    return problems && text?.status === 'fulfilled' && !reasonAt(at) ? { paneId, text: text.value } : []
  })
  const count = free.length

  async function start(): Promise<void> {
    // Closing first is possible because `free` belongs to the render in which the button was
    // pressed and keeps its panes and texts.
    onClose()
    const ran = await typeIntoEach(
      { paneIds: free.map(({ paneId }) => paneId) },
      free.map(({ text }) => text),
      true,
    )
    // Reports the number returned by the typing, not the `count` shown in the question.
    if (ran > 0) toast({ title: t('toast.ranInAll', { count: ran }), variant: 'success' })
  }

  return (
    <ConfirmDialog
      open
      destructive
      title={t('runAll.title')}
      description={t('runAll.description', { count })}
      confirmLabel={t('runAll.confirm', { count })}
      confirmDisabled={count === 0}
      onConfirm={() => void start().catch(reportError)}
      onCancel={onClose}
    >
      <ul tabIndex={0} className="max-h-32 overflow-y-auto rounded-lg border px-3 py-1.5">
        {targets.map(({ paneId, title }, at) => (
          <li key={paneId} className="flex gap-3 py-0.5">
            <span className="truncate">{title}</span>
            {reasonAt(at) && (
              <span className="ml-auto shrink-0 text-muted">{t('runAll.leftOut', { reason: reasonAt(at) })}</span>
            )}
          </li>
        ))}
      </ul>
      <CodeBlock>{run.script}</CodeBlock>
      {run.isPerTab && <HelpText>{t('runAll.perTab', { example: '{{$HOST}}' })}</HelpText>}
    </ConfirmDialog>
  )
}
