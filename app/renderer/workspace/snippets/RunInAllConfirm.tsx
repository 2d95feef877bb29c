import { useTranslation } from 'react-i18next'
import { CodeBlock } from '../../kit/display/CodeBlock.tsx'
import { HelpText } from '../../kit/display/HelpText.tsx'
import { ConfirmDialog } from '../../kit/layers/ConfirmDialog.tsx'
import { reportError, toast } from '../../kit/layers/toast.ts'
import { useWorkspaceStatus } from '../status.ts'
import { useTabsStore } from '../tabs-store.ts'
import { type RunInAllRequest, runInAllTargets, typeIntoEach } from './typing.ts'

/** Asks before a script is run in every terminal of the window. */
export function RunInAllConfirm({ run, onClose }: { run: RunInAllRequest | undefined; onClose: () => void }) {
  const { t } = useTranslation('snippets')
  // Re-renders when terminals connect or close, which changes the list.
  useTabsStore(({ panes }) => panes)
  useWorkspaceStatus(({ panes }) => panes)
  if (!run) return null
  const { script, render } = run
  const targets = runInAllTargets()
  const count = targets.length

  async function start(): Promise<void> {
    onClose()
    const paneIds = targets.map(({ paneId }) => paneId)
    const ran = await typeIntoEach(paneIds, render ?? (() => Promise.resolve(script)), true)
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
        {targets.map(({ paneId, name }) => (
          <li key={paneId} className="truncate py-0.5">
            {name}
          </li>
        ))}
      </ul>
      <CodeBlock>{script}</CodeBlock>
      {render && <HelpText>{t('runAll.perTab', { example: '{{$HOST}}' })}</HelpText>}
    </ConfirmDialog>
  )
}
