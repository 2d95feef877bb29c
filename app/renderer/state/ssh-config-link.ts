import { useQuery } from '@tanstack/react-query'
import { useEffect } from 'react'
import type { SshConfigLinkState } from '#contract/ipc/views/ssh-config'
import { invoke, on } from '../bridge.ts'
import { queryClient } from './queries.ts'

export type LinkedHost = SshConfigLinkState['hosts'][number]

const LINK_KEY = ['sshConfig.state']
const CONFIG_IN_HOME = /[\\/]\.ssh[\\/]config$/

/** Undefined until the main process has answered, and after an error. */
export function useSshConfigLink(): SshConfigLinkState | undefined {
  useEffect(() => on('sshConfig.changed', (state) => queryClient.setQueryData(LINK_KEY, state)), [])
  // Changes are followed only while a component uses this, so an earlier answer may be outdated.
  return useQuery({ queryKey: LINK_KEY, queryFn: () => invoke('sshConfig.state'), staleTime: 0 }).data
}

export function linkedHost(state: SshConfigLinkState | undefined, hostId: string | undefined): LinkedHost | undefined {
  return state?.enabled ? state.hosts.find((host) => host.hostId === hostId) : undefined
}

/** The group that mirrors the file: hosts cannot be moved into it or out of it. */
export const linkedGroupId = (state: SshConfigLinkState | undefined): string | undefined =>
  (state?.enabled && state.groupId) || undefined

/** Shortens the home folder to "~". */
export function shortPath({ path }: Pick<SshConfigLinkState, 'path'>, file: string): string {
  const home = path.replace(CONFIG_IN_HOME, '')
  const rest = file.slice(home.length)
  return file.startsWith(home) && /^[\\/]/.test(rest) ? `~${rest}` : file
}
