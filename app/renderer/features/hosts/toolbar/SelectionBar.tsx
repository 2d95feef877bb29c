/*
 * Shows the actions for the selected hosts, along with how many there are. Two things decide which
 * buttons appear: whether exactly one host is selected, and what `rightsOver` allows for the
 * selection as a whole. A single host can be connected to, duplicated and shown in the detail,
 * while several can be edited together. The buttons pass the hosts on to shared screen actions,
 * and the bar itself keeps no state.
 */
import { useMemo } from 'react'
import { useTranslation } from 'react-i18next'
import { cn } from '../../../kit/cn.ts'
import { Button, type ButtonProps } from '../../../kit/controls/Button.tsx'
import { IconButton } from '../../../kit/controls/IconButton.tsx'
import { CloseIcon, InfoIcon } from '../../../kit/icons.tsx'
import { hostsWithIds } from '../model/entries.ts'
import { duplicateHost } from '../organize/operations.ts'
import { activate, askForGroup, askToDeleteHosts, openDialog, openForHosts } from '../screen/actions.ts'
import { rightsOver } from '../screen/rights.ts'
import type { Screen } from '../screen/screen.ts'
import { clearSelection } from '../screen/selecting.ts'

/** For a single host, shown only if there is no room for the detail, which has the same actions. */
export function SelectionBar({ screen }: { screen: Screen }) {
  const { t } = useTranslation('hosts')
  const { selected, selection, result, vaults, link } = screen
  const count = selected.length
  // Set only for exactly one host, so it serves both as the host to act on and as the test for a
  // single selection.
  const only = count === 1 ? selected[0] : undefined
  // The rights cover the selection together, so one answer governs each button for all the
  // selected hosts.
  const { viewOnly, linked, deletable } = useMemo(
    () => rightsOver({ vaults, link }, selected),
    [vaults, link, selected],
  )
  // Selected hosts that the current result does not contain. With 5 selected and 3 of them in a
  // flat result, the label reports 2 hidden, which matters since the actions still apply to all 5.
  // When the result is not flat, the number is 0.
  const hidden = useMemo(
    () => (result.flat ? count - hostsWithIds(result.hosts, selection.ids).length : 0),
    [count, result, selection],
  )
  return (
    <div
      role="toolbar"
      aria-label={t('select.bar')}
      className={cn('flex shrink-0 items-center gap-0.5', only && '@wide/main:hidden')}
    >
      <IconButton size="sm" label={t('select.clear')} onClick={() => clearSelection(screen)}>
        <CloseIcon className="size-3.5" />
      </IconButton>
      <span role="status" className="mr-2 text-sm font-semibold">
        {hidden > 0 ? t('select.countHidden', { count, hidden }) : t('select.count', { count })}
      </span>
      {only && (
        <Action variant="primary" onClick={() => activate(screen, only)}>
          {t('select.connect')}
        </Action>
      )}
      {!viewOnly && !only && (
        <Action onClick={() => openDialog(screen, { kind: 'bulkEdit', inputs: { hosts: selected } })}>
          {t('select.edit')}
        </Action>
      )}
      {!viewOnly && !linked && (
        <Action aria-label={t('select.moveLabel')} onClick={() => askForGroup(screen, selected)}>
          {t('select.move')}
        </Action>
      )}
      <Action onClick={() => openForHosts(screen, 'push', selected)}>{t('select.pushFile')}</Action>
      {!viewOnly && only && <Action onClick={() => void duplicateHost(only.id)}>{t('select.duplicate')}</Action>}
      {deletable && (
        <Action className="text-danger" onClick={() => askToDeleteHosts(screen, selected)}>
          {t('select.delete')}
        </Action>
      )}
      {only && (
        <IconButton
          size="sm"
          label={t('detail.label')}
          aria-pressed={screen.isDetailOpen}
          className="aria-pressed:bg-pressed"
          onClick={() => screen.set({ isDetailOpen: !screen.isDetailOpen })}
        >
          <InfoIcon />
        </IconButton>
      )}
    </div>
  )
}

/**
 * The props come after the defaults, so a caller can override them, as the connect button does
 * with `variant="primary"`.
 */
function Action(props: ButtonProps) {
  return <Button variant="text" size="sm" {...props} />
}
