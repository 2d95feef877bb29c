import { useId } from 'react'
import { useTranslation } from 'react-i18next'
import type { PushView } from '#contract/ipc/views/fleet'
import { invoke, on } from '../../../bridge.ts'
import { i18n } from '../../../i18n/i18n.ts'
import { Button } from '../../../kit/controls/Button.tsx'
import { SegmentedControl } from '../../../kit/controls/SegmentedControl.tsx'
import { pickPath } from '../../../kit/file-dialogs.ts'
import { Field } from '../../../kit/forms/Field.tsx'
import { FieldRow } from '../../../kit/forms/FieldRow.tsx'
import { TextField } from '../../../kit/forms/TextField.tsx'
import { ignoreFailure } from '../../../state/subscriptions.ts'
import type { HostsDialogProps } from '../screen/dialog-props.ts'
import { CopyProgress, CopySetup, type JobSource, reportEnd, useJob } from './CopyDialog.tsx'

const PUSHES: JobSource<PushView> = {
  kind: 'push',
  listen: (listener) => on('push.state', listener),
  idOf: ({ pushId }) => pushId,
  cancel: (pushId) => ignoreFailure(invoke('push.cancel', { pushId })),
  forget: (view, isNews) => isNews && reportEnd('push', view, progressText(view)),
}
const FINAL = new Set(['done', 'skipped', 'failed', 'cancelled'])
const HOME = '~'

export function PushFileDialog(props: HostsDialogProps<'push'>) {
  const { t } = useTranslation('hosts')
  const id = useId()
  const { view, ask } = useJob(PUSHES)

  if (view) {
    const { pushId } = view
    return (
      <CopyProgress
        kind="push"
        view={view}
        description={progressText(view)}
        cancel={() => PUSHES.cancel(pushId)}
        retry={() => ask(() => invoke('push.retry', { pushId }))}
        onClose={props.onClose}
      />
    )
  }

  return (
    <CopySetup<Pick<PushView, 'localPath' | 'remoteDir' | 'conflict'>>
      {...props}
      kind="push"
      values={{ localPath: '', remoteDir: HOME, conflict: 'replace' }}
      hasFile={({ localPath }) => localPath !== ''}
      start={({ remoteDir, ...file }, targets) =>
        ask(() => invoke('push.start', { ...targets, ...file, remoteDir: remoteDir.trim() || HOME }))
      }
    >
      {({ values: { localPath, conflict }, change, bind }) => (
        <>
          <Field label={t('push.file')} htmlFor={id} help="push.file">
            <div className="flex items-center gap-3">
              <Button
                id={id}
                aria-label={t('push.choose')}
                aria-describedby={`${id}-path`}
                onClick={async () => {
                  const chosen = await pickPath({ title: t('push.chooseTitle') })
                  if (chosen) change({ localPath: chosen })
                }}
              >
                {t('push.choose')}
              </Button>
              <span id={`${id}-path`} className={localPath ? 'font-mono text-sm wrap-anywhere' : 'text-muted'}>
                {localPath || t('push.noFile')}
              </span>
            </div>
          </Field>
          <FieldRow>
            <TextField
              label={t('push.remoteDir')}
              help="push.remoteDir"
              spellCheck={false}
              className="font-mono"
              {...bind('remoteDir')}
            />
            <Field label={t('push.conflict')} htmlFor={`${id}-conflict`} help="push.conflict">
              <SegmentedControl
                aria-label={t('push.conflict')}
                value={conflict}
                options={[
                  { value: 'replace', label: t('push.replace') },
                  { value: 'skip', label: t('push.skip') },
                ]}
                onChange={(chosen) => change({ conflict: chosen })}
              />
            </Field>
          </FieldRow>
        </>
      )}
    </CopySetup>
  )
}

function progressText({ remoteDir: dir, hosts }: PushView): string {
  const done = hosts.filter(({ status }) => FINAL.has(status)).length
  return i18n.t('hosts:push.progressBody', { dir, done, count: hosts.length })
}
