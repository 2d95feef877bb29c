import { useId } from 'react'
import { useTranslation } from 'react-i18next'
import type { PullView } from '#contract/ipc/views/fleet'
import { byteUnit } from '#core-model/i18n/messages'
import { invoke, on } from '../../../bridge.ts'
import { errorText } from '../../../format/connect.ts'
import type { fleetRequest } from '../../../fleet/targets.ts'
import { i18n, uiLocale } from '../../../i18n/i18n.ts'
import { Select } from '../../../kit/controls/Select.tsx'
import { pickSavePath } from '../../../kit/file-dialogs.ts'
import { Field } from '../../../kit/forms/Field.tsx'
import { FieldRow } from '../../../kit/forms/FieldRow.tsx'
import { TextField } from '../../../kit/forms/TextField.tsx'
import { ignoreFailure } from '../../../state/subscriptions.ts'
import type { HostsDialogProps } from '../screen/dialog-props.ts'
import { CopyProgress, CopySetup, type JobSource, MIB, reportEnd, useJob } from './CopyDialog.tsx'

const PULLS: JobSource<PullView> = {
  kind: 'pull',
  listen: (listener) => on('pull.state', listener),
  idOf: ({ pullId }) => pullId,
  cancel: (pullId) => ignoreFailure(invoke('pull.cancel', { pullId })),
  forget(view, isNews) {
    if (isNews) reportEnd('pull', view, zipText(view), view.zip === 'failed')
    // If this fails, the copies are deleted when the profile closes.
    void invoke('pull.forget', { pullId: view.pullId }).catch(() => {})
  },
}
const CAPS_MIB = [1, 10, 50, 200, 1024]

export function PullFileDialog(props: HostsDialogProps<'pull'>) {
  const { t } = useTranslation('hosts')
  const id = useId()
  const { view, ask } = useJob(PULLS)

  if (view) {
    const { pullId, zip } = view
    return (
      <CopyProgress
        kind="pull"
        view={view}
        description={zip === 'failed' ? '' : zipText(view)}
        failure={zip === 'failed' ? zipText(view) : undefined}
        cancel={() => PULLS.cancel(pullId)}
        retry={() => ask(() => invoke('pull.retry', { pullId }))}
        onClose={props.onClose}
      />
    )
  }

  async function start(path: string, capMib: string, targets: ReturnType<typeof fleetRequest>) {
    const remotePath = path.trim()
    const zipPath = await pickSavePath({
      title: t('pull.saveTitle'),
      defaultPath: `${nameOf(remotePath)}.zip`,
      filters: [{ name: 'ZIP', extensions: ['zip'] }],
    })
    if (!zipPath) return undefined
    return invoke('pull.start', { ...targets, remotePath, capBytes: Number(capMib) * MIB, zipPath })
  }
  return (
    <CopySetup
      {...props}
      kind="pull"
      values={{ remotePath: '', capMib: '50' }}
      hasFile={({ remotePath }) => nameOf(remotePath.trim()) !== ''}
      start={({ remotePath, capMib }, targets) => ask(() => start(remotePath, capMib, targets))}
    >
      {({ bind }) => (
        <FieldRow>
          <TextField
            label={t('pull.remotePath')}
            help="pull.remotePath"
            placeholder="/etc/os-release"
            spellCheck={false}
            className="font-mono"
            {...bind('remotePath')}
          />
          <Field label={t('pull.cap')} htmlFor={id} help="pull.cap">
            <Select id={id} options={CAPS_MIB.map(capOption)} {...bind('capMib')} />
          </Field>
        </FieldRow>
      )}
    </CopySetup>
  )
}

const zipText = ({ zip, zipPath, zipError }: PullView): string =>
  i18n.t(`hosts:pull.zip.${zip}`, { path: zipPath, message: zipError ? errorText(zipError) : '' })

const nameOf = (path: string): string => path.slice(path.lastIndexOf('/') + 1)

function capOption(mib: number) {
  const [amount, unit] = mib < 1024 ? [mib, 'MB'] : [mib / 1024, 'GB']
  return { value: String(mib), label: `${amount} ${byteUnit(unit, uiLocale())}` }
}
