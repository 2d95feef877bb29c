/*
 * Describes how the list is fetched, under one key that others can invalidate.
 */
import { queryOptions } from '@tanstack/react-query'
import { invoke } from '../../bridge.ts'

/** All recordings on this computer. */
export const RECORDINGS_QUERY = queryOptions({
  queryKey: ['recordings.list'],
  queryFn: () => invoke('recordings.list'),
  staleTime: 0,
})
