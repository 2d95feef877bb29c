/*
 * Builds the rows of the stage list and its count. connectStageRows groups the stages by hop: a
 * single machine shows every stage, while with several machines the one in focus is expanded and
 * the others shrink to one row each. The wording comes from stepOf for a stage in progress and
 * from itemOf for the rest.
 */
import type { ConnectProgress, ConnectStage, StageStatus } from '#core-model/connect/connect-progress'
import type { ConnectMessage } from '../../../format/connect.ts'
import { hostName } from './route.ts'
import { itemOf, stepOf } from './steps.ts'

/** A faster connection shows no times, which would only distract. */
export const ELAPSED_AFTER_MS = 2000

/** One stage, or all stages of a machine collapsed into one row. */
interface StageRow {
  id: string
  status: StageStatus
  text: ConnectMessage
  ms?: number
}

export interface StageRows {
  rows: StageRow[]
  /** "Step 2 of 4" */
  count?: ConnectMessage
  /** The most rows that the list will have while machines expand and collapse. */
  room: number
}

/** With jump hosts, only the current machine shows its stages. */
export function connectStageRows(progress: ConnectProgress): StageRows {
  const { stages, phase, handOff } = progress
  // Map.groupBy keeps the order in which hops first appear, so the rows follow the order of the
  // stages.
  const machines = [...Map.groupBy(stages, ({ hop }) => hop)]
  // Between two steps no stage is active, so the number of done stages serves as the index of the
  // next one. With two done, that is stages[2]. When all are done, the result is undefined.
  const current =
    stages.find(({ status }) => status === 'active' || status === 'waiting' || status === 'failed') ??
    stages[stages.filter(isDone).length]
  // Index 2 of 4 gives "3 of 4". A negative index means nothing is current, and the count itself
  // is used as n.
  const countOf = (key: 'list.count' | 'list.stop', index: number, count: number): ConnectMessage =>
    phase === 'ready' ? { key: 'list.moored' } : { key, params: { n: index < 0 ? count : index + 1, count } }

  if (machines.length < 2) {
    const index = current ? stages.indexOf(current) : -1
    const count = stages.length < 2 ? undefined : countOf('list.count', index, stages.length)
    return { rows: stages.map((stage) => stageRow(progress, stage)), count, room: stages.length }
  }
  // During a hand-off the machine named by handOff stays expanded, even if the current stage
  // belongs to another. With no focus at all, the index is -1 and every machine collapses.
  const focus = machines.findIndex(([hop]) => hop === (handOff ?? current?.hop))
  const rows = machines.flatMap(([hop, own], index): StageRow[] => {
    if (index === focus) return own.map((stage) => stageRow(progress, stage))
    const [id, params] = [machineRowId(hop), { host: hostName(progress, hop) }]
    const isLast = index === machines.length - 1
    if (own.every(isDone)) {
      const key = isLast ? 'list.machine.connected' : 'list.machine.through'
      return [{ id, status: 'done', text: { key, params }, ms: timeOf(own) }]
    }
    // While a hand-off runs, the machine right after the expanded one is shown as active.
    const status = handOff !== undefined && index === focus + 1 ? 'active' : 'pending'
    return [{ id, status, text: { key: isLast ? 'list.machine.then' : 'list.machine.thenThrough', params } }]
  })
  // One machine is expanded at a time. With 3, 3 and 4 stages, that is 2 collapsed rows plus the
  // longest 4, so 6.
  const room = machines.length - 1 + Math.max(...machines.map(([, own]) => own.length))
  return { rows, count: countOf('list.stop', focus, machines.length), room }
}

export const machineRowId = (hop: number): string => `machine:${hop}`

function stageRow(progress: ConnectProgress, stage: ConnectStage): StageRow {
  const { id, status } = stage
  // A failed stage takes its wording from itemOf, like a pending one.
  const text = status === 'active' || status === 'waiting' ? stepOf(progress, stage) : itemOf(progress, stage)
  return { id, status, text, ms: isDone(stage) ? timeOf([stage]) : undefined }
}

/** Undefined unless every stage was timed. */
function timeOf(stages: ConnectStage[]): number | undefined {
  let total = 0
  for (const { startedAt, endedAt } of stages) {
    if (startedAt === undefined || endedAt === undefined) return undefined
    // A clock that was set back must not reduce the total.
    total += Math.max(0, endedAt - startedAt)
  }
  return total
}

const isDone = ({ status }: ConnectStage): boolean => status === 'done'
