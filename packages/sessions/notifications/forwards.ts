import type { FwdStatus } from '#contract/ipc/views/forwards'
import type { ForwardManager } from '../forwards/manager.ts'
import type { NotificationInput, Notify, Resolve } from './service.ts'

/** Reports port forwarding rules that stop or that were started automatically. Returns the unsubscribe function. */
export function watchForwards(
  forwards: Pick<ForwardManager, 'onStatus'>,
  ruleName: (ruleId: string) => Promise<string | undefined>,
  notify: Notify,
  resolve: Resolve,
): () => void {
  const states = new Map<string, FwdStatus['state']>()
  /** Rules that have run since they were started, or that nobody sees start. */
  const watched = new Set<string>()
  return forwards.onStatus((status) => {
    const { ruleId, state } = status
    const before = states.get(ruleId)
    if (before === state) return
    states.set(ruleId, state)
    const report = reportOf(status)
    if (state === 'active') resolve(keyOf(ruleId, 'forward.stopped'))
    if (state === 'active' || status.auto) watched.add(ruleId)
    else if (state === 'stopped') watched.delete(ruleId)
    // The person who starts a rule is told by the switch that it fails.
    if (!report || (before === 'starting' && !watched.has(ruleId))) return
    if (state !== 'active') watched.delete(ruleId)
    // Reported even if the rule's name cannot be read.
    const named = ruleName(ruleId).catch(() => undefined)
    void named.then((name) => notify({ ...report, params: { name: name || null, ...report.params } }))
  })
}

function reportOf({ ruleId, state, auto, error }: FwdStatus): NotificationInput | undefined {
  const hasStopped = state === 'error' || state === 'needs-input'
  if (!hasStopped && !(state === 'active' && auto)) return undefined
  const kind = hasStopped ? 'forward.stopped' : 'forward.autoStarted'
  return {
    kind,
    ...(state === 'needs-input' ? { params: { detailKey: 'forward.stopped.needsInput' } } : { error }),
    source: { ruleId },
    actions: ['open-forwarding'],
    dedupeKey: keyOf(ruleId, kind),
  }
}

const keyOf = (ruleId: string, kind: 'forward.stopped' | 'forward.autoStarted'): string => `fwd:${ruleId}:${kind}`
