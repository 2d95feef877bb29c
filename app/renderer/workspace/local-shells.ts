import { useQuery } from '@tanstack/react-query'
import type { InvokeAnswer } from '#contract/ipc/invoke'
import { invoke } from '../bridge.ts'

export type LocalShell = InvokeAnswer<'terminal.shells'>['shells'][number]

const SHELLS_QUERY = {
  queryKey: ['terminal', 'shells'],
  queryFn: () => invoke('terminal.shells'),
  staleTime: Infinity,
}

/** The shells of this computer; empty while loading. */
export const useLocalShells = (enabled = true): LocalShell[] =>
  useQuery({ ...SHELLS_QUERY, enabled }).data?.shells ?? []

export const useAreShellsLoading = (): boolean => useQuery(SHELLS_QUERY).isPending

/** The value to store for a shell: its path, or its id if several share the path, like the distributions of WSL. */
export const shellValue = ({ id, path }: LocalShell, all: readonly LocalShell[]): string =>
  all.filter((shell) => shell.path === path).length > 1 ? id : path

export function shellOf(stored: string | undefined, all: readonly LocalShell[]): LocalShell | undefined {
  if (!stored) return undefined
  return (
    all.find((shell) => shellValue(shell, all) === stored) ?? all.find(({ id, path }) => [id, path].includes(stored))
  )
}
