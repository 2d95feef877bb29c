import { useState } from 'react'
import type { PolicyKey } from '#core-model/policy/policy-catalogue'
import type { PolicyDraft } from './policy-draft.ts'

interface Edit {
  draft: PolicyDraft
  /** It would change the team, and has not been sent. */
  isUnsent: boolean
}

/**
 * What the person has edited, by policy. A team that was signed anew takes away only what it holds by then; the rest
 * stays, whoever signed.
 */
export function usePolicyEdits(epoch: number | null | undefined) {
  const [state, setState] = useState<{ epoch: typeof epoch; edits: ReadonlyMap<string, Edit> }>({
    epoch,
    edits: new Map(),
  })
  if (state.epoch !== epoch) setState({ epoch, edits: new Map([...state.edits].filter(([, edit]) => edit.isUnsent)) })
  const put = (key: string, edit: (before: Edit | undefined) => Edit | undefined): void =>
    setState((now) => {
      const next = edit(now.edits.get(key))
      return next ? { ...now, edits: new Map(now.edits).set(key, next) } : now
    })
  return {
    hasUnsent: [...state.edits.values()].some(({ isUnsent }) => isUnsent),
    draftOf: (key: PolicyKey): PolicyDraft | undefined => state.edits.get(key)?.draft,
    edit: (key: PolicyKey, draft: PolicyDraft, isUnsent: boolean): void => put(key, () => ({ draft, isUnsent })),
    markSent: (key: string): void => put(key, (before) => before && { ...before, isUnsent: false }),
    discard: (): void => setState((now) => ({ ...now, edits: new Map() })),
  }
}
