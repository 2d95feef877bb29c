/*
 * Draws the bottom row of the sidebar: the state of synchronisation, a warning when teams need
 * attention, and a lock button. The first two lead to the account page, and the last asks the main
 * process to lock. Whether anything synchronises is decided in useSync, which withholds the state
 * if neither an account nor a folder is in use. The row then says that the data is local, and the
 * warning cannot appear.
 */
import { useTranslation } from 'react-i18next'
import type { SyncState } from '#core-model/account/sync-records'
import { invoke } from '../bridge.ts'
import { cn } from '../kit/cn.ts'
import { IconButton } from '../kit/controls/IconButton.tsx'
import { ComputerIcon, LockIcon, WarningIcon } from '../kit/icons.tsx'
import { StateDot } from '../kit/display/StateDot.tsx'
import { keepFocus } from '../kit/layers/focus.ts'
import { Tooltip } from '../kit/layers/Tooltip.tsx'
import { ignoreFailure } from '../state/subscriptions.ts'
import { isPartlySynced, useFolderSyncStatus, useSyncState } from '../state/sync.ts'
import { useLockState } from '../state/lock.ts'
import { useAccountStatus } from '../state/queries.ts'
import { openAccountPage } from './navigation.ts'

/**
 * Translates the status of synchronisation into the tone of the dot. A partly synced state
 * overrides it with the error tone.
 */
const TONE = { idle: 'on', syncing: 'busy', offline: 'off', error: 'error' } as const

export function SidebarFooter({ collapsed }: { collapsed: boolean }) {
  const { t } = useTranslation(['common', 'account'])
  const { isSynchronising, state } = useSync()
  // Without a PIN or passphrase, the application cannot be locked.
  const canLock = useLockState(({ status }) => status?.hasPin === true)
  // Stands in until a state is known. The dot checks for the state itself and stays off until
  // then, rather than taking the tone of idle.
  const status = state?.status ?? 'idle'
  const count = state?.teamsAttention ?? 0
  // Undefined for a count of zero, which also leaves out the warning button.
  const attention = count > 0 ? t('account:trust.attention', { count }) : undefined
  const isIncomplete = state !== undefined && isPartlySynced(state)
  // Replaces only the word for idle: an idle but partly synced state reads "incomplete", while an
  // offline one still reads "offline".
  const synced = isIncomplete ? 'incomplete' : 'synced'
  const local = t('sidebarFooter.local')

  return (
    <div
      role="group"
      aria-label={t('sidebarFooter.region')}
      className={cn('flex items-center justify-between gap-0.5', collapsed && 'flex-col')}
    >
      <button
        type="button"
        title={state?.pending ? t('sidebarFooter.pending', { count: state.pending }) : undefined}
        className={cn(
          'flex h-control-sm min-w-0 items-center rounded-md hover:bg-hover',
          !collapsed && (isSynchronising ? 'pr-2 pl-4' : 'pr-2 pl-3'),
        )}
        // Says why something is not synced.
        onClick={() => openAccountPage()}
      >
        {isSynchronising ? (
          <StateDot
            tone={isIncomplete ? 'error' : state ? TONE[status] : 'off'}
            label={t(`sidebarFooter.${status === 'idle' ? synced : status}`)}
            compact={collapsed}
          />
        ) : (
          // Without the sign of a state: nothing has ended, and nothing waits.
          <span title={collapsed ? local : undefined} className="relative flex min-w-0 gap-2.5 text-subtle">
            <ComputerIcon />
            <span className={collapsed ? 'sr-only' : 'truncate text-xs'}>{local}</span>
          </span>
        )}
      </button>
      {/* The only place that shows a team or vault waiting to be accepted. */}
      {attention && (
        <Tooltip side="right" content={attention}>
          <IconButton
            size="sm"
            label={attention}
            title={undefined}
            className={cn('text-warning', !collapsed && 'ml-auto')}
            onClick={() => openAccountPage()}
          >
            <WarningIcon />
          </IconButton>
        </Tooltip>
      )}
      {canLock && (
        <Tooltip side="right" content={t('sidebarFooter.lock')}>
          <IconButton
            size="sm"
            label={t('sidebarFooter.lock')}
            title={undefined}
            className="text-muted"
            // After unlocking, the focus returns to where the person was, such as a terminal.
            onMouseDown={keepFocus}
            onClick={() => ignoreFailure(invoke('lock.lockNow'))}
          >
            <LockIcon />
          </IconButton>
        </Tooltip>
      )}
    </div>
  )
}

/**
 * Combines the account and the synchronised folder, since either one is enough for the footer to
 * show a state.
 */
function useSync(): { isSynchronising: boolean; state: SyncState | undefined } {
  const state = useSyncState()
  const hasFolder = useFolderSyncStatus()?.enabled
  // The comparison turns a folder status that is not known yet into false, so the result is a
  // plain boolean.
  const isSynchronising = useAccountStatus().data?.mode === 'account' || hasFolder === true
  // Without the check, a state could still bring a pending count or a warning into a row that says
  // the data is local.
  return { isSynchronising, state: isSynchronising ? state : undefined }
}
