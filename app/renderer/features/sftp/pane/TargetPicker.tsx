/*
 * Shows the target of a pane, either as a choice between this computer and the hosts or as a fixed
 * label. The picker does not store the choice; it reports a new target through onPick and shows
 * whatever target comes back as a prop.
 */
import { useMemo } from 'react'
import { useTranslation } from 'react-i18next'
import { Combobox } from '../../../kit/controls/Combobox.tsx'
import { ComputerIcon, HostsIcon } from '../../../kit/icons.tsx'
import { LOCAL, type PaneTarget, isRemote } from '../../../workspace/files/targets.ts'
import { useSortedHosts } from '../picker-rows.ts'

const FOLD = '@max-lg:hidden'

export function TargetPicker({ target, onPick }: { target: PaneTarget; onPick: (target: PaneTarget) => void }) {
  const { t } = useTranslation('sftp')
  const { hosts } = useSortedHosts()
  const options = useMemo(
    () => [{ value: 'local', label: t('target.local') }, ...hosts.map(({ id, label }) => ({ value: id, label }))],
    [hosts, t],
  )
  // Uses the same values as the options: a host id, or 'local' taken from the kind.
  const chosen = isRemote(target) ? target.hostId : target.kind

  function pick(value: string): void {
    const host = hosts.find(({ id }) => id === value)
    // Picking the current value again is ignored, which avoids replacing a target with itself. A
    // value without a matching host becomes LOCAL.
    if (value !== chosen) onPick(host ? { kind: 'host', hostId: host.id, label: host.label } : LOCAL)
  }

  // Until a target is chosen this is the main control, so it keeps its label.
  const isEmpty = target.kind === 'none'
  return (
    <Combobox
      aria-label={t('target.picker')}
      placeholder={t('target.choose')}
      options={options}
      value={chosen}
      icon={<TargetIcon target={target} />}
      foldClassName={isEmpty ? undefined : FOLD}
      className="h-control-sm w-auto max-w-40 shrink-0 gap-1.5 px-2"
      onValueChange={pick}
    />
  )
}

export function TargetLabel({ target }: { target: PaneTarget }) {
  const { t } = useTranslation('sftp')
  // Also serves as the title, so the name can still be read when the text is folded or cut off.
  const text = isRemote(target) ? target.label : t('target.local')
  return (
    <span title={text} className="flex max-w-40 shrink-0 items-center gap-1.5 px-1.5 font-medium">
      <TargetIcon target={target} />
      <span className={`truncate ${FOLD}`}>{text}</span>
    </span>
  )
}

function TargetIcon({ target }: { target: PaneTarget }) {
  return target.kind === 'local' ? <ComputerIcon className="text-muted" /> : <HostsIcon className="text-muted" />
}
