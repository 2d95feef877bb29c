/*
 * Reads the recovery status under one shared key, so other code can invalidate it by that key.
 */
import { useQuery } from '@tanstack/react-query'
import { invoke } from '../../../../bridge.ts'

export const RECOVERY_STATUS_KEY = ['account', 'recovery']

export const useRecoveryStatus = () =>
  useQuery({ queryKey: RECOVERY_STATUS_KEY, queryFn: () => invoke('recovery.status') })
