import { useId } from 'react'
import { useTranslation } from 'react-i18next'
import type { PushView } from '#contract/ipc/views/fleet'
import { invoke, on } from '../../../bridge.ts'
import { Button } from '../../../kit/controls/Button.tsx'
import { SegmentedControl } from '../../../kit/controls/SegmentedControl.tsx'
import { pickPath } from '../../../kit/file-dialogs.ts'
import { useDraft } from '../../../kit/forms/draft.ts'
import { Field } from '../../../kit/forms/Field.tsx'
import { FieldRow } from '../../../kit/forms/FieldRow.tsx'
import { TextField } from '../../../kit/forms/TextField.tsx'
import type { HostsDialogProps } from '../screen/dialog-props.ts'
import { CopyProgress, CopySetup, type JobSource, useJob } from './CopyDialog.tsx'

const PUSHES: JobSource<PushView> = { listen: (listener) => on('push.state', listener), idOf: ({ pushId }) => pushId }
const FINAL = new Set(['done', 'skipped', 'failed', 'cancelled'])
const HOME = '~'

export function PushFileDialog(props: HostsDialogProps<'push'>) {
  const { t } = useTranslation('hosts')
  const id = useId()
  const { view, ask } = useJob(PUSHES)
  const { values, change, bind } = useDraft<Pick<PushView, 'localPath' | 'remoteDir' | 'conflict'>>({
    localPath: '',
    remoteDir: HOME,
    conflict: 'replace',
  })

  if (view) {
    const { pushId, remoteDir: dir, hosts } = view
    const done = hosts.filter(({ status }) => FINAL.has(status)).length
    return (
      <CopyProgress
        kind="push"
        view={view}
        description={t('push.progressBody', { dir, done, count: hosts.length })}
        cancel={() => invoke('push.cancel', { pushId })}
        retry={() => ask(() => invoke('push.retry', { pushId }))}
        onClose={props.onClose}
      />
    )
  }

  async function chooseFile(): Promise<void> {
    const localPath = await pickPath({ title: t('push.chooseTitle') })
    if (localPath) change({ localPath })
  }
  const remoteDir = values.remoteDir.trim() || HOME
  return (
    <CopySetup
      {...props}
      kind="push"
      hasFile={values.localPath !== ''}
      start={(targets) => ask(() => invoke('push.start', { ...targets, ...values, remoteDir }))}
    >
      <Field label={t('push.file')} htmlFor={id} help="push.file">
        <div className="flex items-center gap-3">
          <Button
            id={id}
            aria-label={t('push.choose')}
            aria-describedby={`${id}-path`}
            onClick={() => void chooseFile()}
          >
            {t('push.choose')}
          </Button>
          <span id={`${id}-path`} className={values.localPath ? 'font-mono text-sm wrap-anywhere' : 'text-muted'}>
            {values.localPath || t('push.noFile')}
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
            value={values.conflict}
            options={[
              { value: 'replace', label: t('push.replace') },
              { value: 'skip', label: t('push.skip') },
            ]}
            onChange={(conflict) => change({ conflict })}
          />
        </Field>
      </FieldRow>
    </CopySetup>
  )
}
