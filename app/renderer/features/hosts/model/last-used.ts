import { useMemo } from 'react'
import { useConnectionHistory } from '../../../state/entities.ts'
import { useAccountStatus } from '../../../state/queries.ts'
import { type LastUsed, lastUsedByHostId } from './sorting.ts'

/** When the person last connected to each host, on any of their devices. Connections of teammates do not count. */
export function useLastUsed(): LastUsed {
  const { data: history } = useConnectionHistory()
  const me = useAccountStatus().data?.user?.id
  return useMemo(
    () => lastUsedByHostId(history?.filter(({ updatedBy }) => !me || !updatedBy || updatedBy === me) ?? []),
    [history, me],
  )
}
