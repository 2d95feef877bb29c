import { create } from 'zustand'
import type { FleetRunView } from '#contract/ipc/views/fleet'
import { invoke, on } from '../../../bridge.ts'
import { ignoreFailure } from '../../../state/subscriptions.ts'

/** The main process keeps no more finished runs than this, and so no output of older ones. */
const FINISHED_KEPT = 20

/** The runs on many hosts, the newest first, until the person dismisses them. Also those of the command line. */
export const useFleetRuns = create<{ runs: readonly FleetRunView[] }>(() => ({ runs: [] }))
const { getState, setState } = useFleetRuns

export const followFleetRuns = (): (() => void) => on('fleet.run.state', noteRun)

/** Starts a run or runs one again, and gives its id. */
export async function askForRun(request: () => Promise<FleetRunView>): Promise<string> {
  const before = getState().runs
  const view = await request()
  // A quick run ends before its answer comes, and its last event counts.
  const heard = getState().runs.find(({ runId }) => runId === view.runId)
  if (!heard || before.includes(heard)) noteRun(view)
  return view.runId
}

export function dismissRun(runId: string): void {
  setState(({ runs }) => ({ runs: runs.filter((run) => run.runId !== runId) }))
  // Another window may have forgotten it already.
  ignoreFailure(invoke('fleet.run.forget', { runId }))
}

function noteRun(view: FleetRunView): void {
  const { runs } = getState()
  const at = runs.findIndex(({ runId }) => runId === view.runId)
  let finished = 0
  setState({
    runs: (at < 0 ? [view, ...runs] : runs.with(at, view)).filter(
      ({ running }) => running || ++finished <= FINISHED_KEPT,
    ),
  })
}
