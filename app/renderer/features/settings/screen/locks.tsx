import { useQuery } from '@tanstack/react-query'
import { type ReactNode, useCallback } from 'react'
import type { PolicyLockView } from '#core-model/policy/policy-catalogue'
import { invoke } from '../../../bridge.ts'
import { PolicyLock } from '../../../kit/forms/PolicyLock.tsx'

/** Below "teams", so that it is refreshed with all other team data. */
const POLICY_LOCKS_KEY = ['teams', 'policy', 'locks'] as const

/**
 * Returns the notices of the teams that control a setting. These only inform: the main process applies the policies.
 */
export function useSettingLocks(): (settingKey: string) => ReactNode {
  const { data } = useQuery({ queryKey: POLICY_LOCKS_KEY, queryFn: () => invoke('policy.locks') })
  return useCallback(
    (settingKey) => {
      const locks = data?.filter(({ setting }) => setting === settingKey) ?? []
      return locks.length > 0 && <SettingLocks locks={locks} />
    },
    [data],
  )
}

function SettingLocks({ locks }: { locks: PolicyLockView[] }) {
  return (
    <div className="flex flex-col gap-1">
      {locks.map((lock) => (
        <PolicyLock
          key={`${lock.teamId} ${lock.key}`}
          item={{ ...lock, teamName: lock.teamName ?? '', stricterUntil: lock.pendingUntil }}
        />
      ))}
    </div>
  )
}
