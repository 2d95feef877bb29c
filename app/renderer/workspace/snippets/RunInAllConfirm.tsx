import { useQuery } from '@tanstack/react-query'
import { useTranslation } from 'react-i18next'
import { CodeBlock } from '../../kit/display/CodeBlock.tsx'
import { HelpText } from '../../kit/display/HelpText.tsx'
import { ConfirmDialog } from '../../kit/layers/ConfirmDialog.tsx'
import { reportError, toast } from '../../kit/layers/toast.ts'
import { typingProblemOf } from '../runtime/input.ts'
import { useWorkspaceStatus } from '../status.ts'
import { useTabsStore } from '../tabs-store.ts'
import { type RunInAllRequest, runInAllTargets, typeIntoEach } from './typing.ts'

const PROBLEMS_MS = 1000

/** Asks before a script is run in every terminal of the window. */
export function RunInAllConfirm({ run, onClose }: { run: RunInAllRequest | undefined; onClose: () => void }) {
  const { t } = useTranslation(['snippets', 'terminal'])
  // Re-renders when terminals connect or close, which changes the list.
  useTabsStore(({ panes }) => panes)
  useWorkspaceStatus(({ panes }) => panes)
  const targets = run ? runInAllTargets() : []
  const paneIds = targets.map(({ paneId }) => paneId)
  const { data: problems } = useQuery({
    queryKey: ['session.typingProblem', paneIds],
    queryFn: () => Promise.all(paneIds.map(typingProblemOf)),
    enabled: run !== undefined,
    gcTime: 0,
    // A line may be started or finished while the question is open.
    refetchInterval: PROBLEMS_MS,
  })
  if (!run) return null
  const { script, render } = run
  const free = paneIds.filter((_, at) => problems && !problems[at])
  const count = free.length

  async function start(): Promise<void> {
    onClose()
    const ran = await typeIntoEach(free, render ?? (() => Promise.resolve(script)), true)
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
        {targets.map(({ paneId, name }, at) => (
          <li key={paneId} className="flex gap-3 py-0.5">
            <span className="truncate">{name}</span>
            {problems?.[at] && (
              <span className="ml-auto shrink-0 text-muted">
                {t('runAll.leftOut', { reason: t(`terminal:typing.problem.${problems[at]}`) })}
              </span>
            )}
          </li>
        ))}
      </ul>
      <CodeBlock>{script}</CodeBlock>
      {render && <HelpText>{t('runAll.perTab', { example: '{{$HOST}}' })}</HelpText>}
    </ConfirmDialog>
  )
}
