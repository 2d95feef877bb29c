import { useMemo } from 'react'
import { useConnectionHistory, useIsOwn } from '../../../state/entities.ts'
import { type LastUsed, lastUsedByHostId } from './sorting.ts'

/** When the person last connected to each host, on any of their devices. Connections of teammates do not count. */
export function useLastUsed(): LastUsed {
  const { data: history } = useConnectionHistory()
  const isOwn = useIsOwn()
  return useMemo(() => lastUsedByHostId(history?.filter(isOwn) ?? []), [history, isOwn])
}
