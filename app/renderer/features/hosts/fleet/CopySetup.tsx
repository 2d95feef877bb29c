import { type ReactNode, useMemo, useState } from 'react'
import { useTranslation } from 'react-i18next'
import { FleetTargetPicker } from '../../../fleet/FleetTargetPicker.tsx'
import { fleetHostIds, fleetRequest, hasTooMany, tickedTargets } from '../../../fleet/targets.ts'
import { FormDialog } from '../../../kit/forms/FormDialog.tsx'
import { useSubmit } from '../../../kit/forms/submit.ts'
import type { HostsDialogProps } from '../screen/dialog-props.ts'
import { DialogFailure } from '../screen/DialogFailure.tsx'

interface CopySetupProps extends HostsDialogProps<'push'> {
  kind: 'push' | 'pull'
  /** The fields for the file. */
  children: ReactNode
  hasFile: boolean
  start: (targets: ReturnType<typeof fleetRequest>) => Promise<unknown>
}

/** The form that starts a push or pull. */
export function CopySetup({ kind, children, hasFile, start, hostIds, library, onClose }: CopySetupProps) {
  const { t } = useTranslation('hosts')
  const { hosts, tags } = library
  // Sorted by label, which is then the order of the progress, too.
  const [targets, setTargets] = useState(() => tickedTargets(fleetHostIds(tickedTargets(hostIds), hosts)))
  const count = useMemo(() => fleetHostIds(targets, hosts).length, [targets, hosts])
  const isComplete = hasFile && count > 0 && !hasTooMany(targets)
  const { submit, canSubmit, isBusy, error } = useSubmit(isComplete, () => start(fleetRequest(targets)))
  return (
    <FormDialog
      open
      onOpenChange={onClose}
      size="lg"
      title={t(`${kind}.title`)}
      description={t(`${kind}.body`)}
      submitLabel={t(`${kind}.start`, { count })}
      submitDisabled={!canSubmit}
      busy={isBusy}
      onSubmit={submit}
    >
      {children}
      <FleetTargetPicker value={targets} onChange={setTargets} hosts={hosts} tags={tags} help={`${kind}.hosts`} />
      <DialogFailure message={error} />
    </FormDialog>
  )
}
