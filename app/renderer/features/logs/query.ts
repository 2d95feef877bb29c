import { queryOptions } from '@tanstack/react-query'
import { invoke } from '../../bridge.ts'

/** The logs of all vaults, newest first. */
export const LOGS_QUERY = queryOptions({ queryKey: ['logs.list'], queryFn: () => invoke('logs.list', {}) })
