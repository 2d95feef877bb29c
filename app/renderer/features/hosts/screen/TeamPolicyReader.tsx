import { useEffect } from 'react'
import { useTeamPolicy } from '../../../state/team-policy.ts'
import type { Screen } from './screen.ts'

/** A component, so that it can be lazy: the policy catalogue would add zod to the initial bundle. */
export function TeamPolicyReader({ set }: Pick<Screen, 'set'>) {
  const policy = useTeamPolicy()
  useEffect(() => set({ policy }), [set, policy])
  return null
}
