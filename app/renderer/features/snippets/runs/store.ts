import { create } from 'zustand'
import type { FleetRunView } from '#contract/ipc/views/fleet'
import { invoke, on } from '../../../bridge.ts'
import { i18n } from '../../../i18n/i18n.ts'
import { attempt } from '../../../kit/layers/toast.ts'
import { noteJob } from '../../../state/prompts.ts'
import { ignoreFailure } from '../../../state/subscriptions.ts'

/** The main process keeps only this many finished runs, so there is no output of older ones. */
const FINISHED_KEPT = 20

interface FleetRuns {
  /** The runs on many hosts, newest first, until they are dismissed. Includes those of the command line. */
  runs: readonly FleetRunView[]
  /** The run that was cancelled, until it is known what becomes of the hosts where it has begun. */
  cancelledId?: string | undefined
}

export const useFleetRuns = create<FleetRuns>(() => ({ runs: [] }))
const { getState, setState } = useFleetRuns

export const followFleetRuns = (): (() => void) => on('fleet.run.state', noteRun)

/** Starts or repeats a run, and returns its id. */
export async function askForRun(request: () => Promise<FleetRunView>): Promise<string> {
  const before = getState().runs
  const view = await request()
  // A short run may end before this answer arrives, and then its last event is newer.
  const heard = getState().runs.find(({ runId }) => runId === view.runId)
  if (!heard || before.includes(heard)) noteRun(view)
  return view.runId
}

export function dismissRun(runId: string): void {
  setState(({ runs }) => ({ runs: runs.filter((run) => run.runId !== runId) }))
  // Another window may have dismissed it already.
  ignoreFailure(invoke('fleet.run.forget', { runId }))
}

/** At once for the hosts that wait. Its dialog asks about those where the command has begun. */
export function cancelRun(runId: string): void {
  setState({ cancelledId: runId })
  void attempt(() => invoke('fleet.run.cancel', { runId }))
}

export const letRunFinish = (): void => setState({ cancelledId: undefined })

function noteRun(view: FleetRunView): void {
  const { runId, running } = view
  const cancelLabel = i18n.t('snippets:fleetRun.cancel')
  noteJob(runId, running ? { cancelLabel, cancel: () => cancelRun(runId) } : undefined)
  const { runs, cancelledId } = getState()
  if (!running && cancelledId === runId) letRunFinish()
  const at = runs.findIndex((run) => run.runId === runId)
  let finished = 0
  setState({
    runs: (at < 0 ? [view, ...runs] : runs.with(at, view)).filter(
      ({ running }) => running || ++finished <= FINISHED_KEPT,
    ),
  })
}
