import { useState } from 'react'
import type { PolicyDraft } from './policy-draft.ts'

interface Edit {
  draft: PolicyDraft
  /** Whether the edit would change the team and has not been sent. */
  isUnsent: boolean
}

type Edits = ReadonlyMap<string, Edit>

/**
 * The person's edits, by policy. When the team is signed again, edits that it now contains are dropped; the others
 * stay, whoever signed. The callbacks are stable, so that an edit renders one row and not all.
 */
export function usePolicyEdits(epoch: number | null | undefined) {
  const [edits, setEdits] = useState<Edits>(new Map())
  const [seenEpoch, setSeenEpoch] = useState(epoch)
  if (seenEpoch !== epoch) {
    setSeenEpoch(epoch)
    setEdits(new Map([...edits].filter(([, edit]) => edit.isUnsent)))
  }
  const [actions] = useState(() => ({
    edit: (key: string, draft: PolicyDraft, isUnsent: boolean): void =>
      setEdits((now) => new Map(now).set(key, { draft, isUnsent })),
    markSent: (key: string): void =>
      setEdits(
        (now) => new Map([...now].map(([other, edit]) => [other, other === key ? { ...edit, isUnsent: false } : edit])),
      ),
    discard: (): void => setEdits(new Map()),
  }))
  return { edits, ...actions }
}
