import { useEffect } from 'react'
import { useTeamPolicy } from '../../../state/team-policy.ts'
import type { Screen } from './screen.ts'

/** A component, so that it can be loaded late: the policy catalogue would bring zod into the first paint. */
export function TeamPolicyReader({ set }: Pick<Screen, 'set'>) {
  const policy = useTeamPolicy()
  useEffect(() => set({ policy }), [set, policy])
  return null
}
