import { errorWithText } from '#core-model/error-text'
import type { FleetRunView, PullView, PushView } from '#contract/ipc/views/fleet'
import { internalError } from '#core-model/errors'
import type { VelmarchApp } from '#services/app'
import { toErrorData } from '#sessions/connect/errors'
import type { CorePorts } from '../files/copying.ts'
import type { UnendedRun } from './cut-short.ts'

/** A view has up to 500 rows and is sent whole to every window, so changes are collected for this long. */
const REPORT_MS = 250

const NOT_BEGUN = ['waiting', 'connecting']
const BEGUN = ['running', 'uploading', 'downloading']

export interface FleetPorts<View> extends CorePorts {
  label(hostId: string): Promise<string>
  emit(view: View): void
}

type FleetView = PushView | PullView | FleetRunView
type Row<View extends FleetView> = View['hosts'][number]

interface FleetWork<View extends FleetView> {
  /** The error text when there is no host to run again. Without it, only `finish` runs again. */
  noneLeft?: string
  /** The initial fields of a host's row. */
  fresh: Partial<Row<View>>
  /** How many hosts run at the same time. */
  parallel: number
  emit(view: View): void
  /** Runs one host, from "connecting" to its result. `closing` aborts when the profile closes. */
  perform(host: Row<View>, signal: AbortSignal, closing: AbortSignal): Promise<void>
  /** Called after the last host, also in a cancelled run. */
  finish?(closing: AbortSignal): Promise<void>
}

/** Runs one task on many hosts: their order, cancelling, reruns, and the updates to windows. */
export class FleetJob<View extends FleetView> {
  readonly view: View
  readonly #work: FleetWork<View>
  readonly #life = new AbortController()
  #run = new AbortController()
  #ended: Promise<void> = Promise.resolve()
  #timer: NodeJS.Timeout | undefined

  constructor(view: View, work: FleetWork<View>) {
    this.view = view
    this.#work = work
  }

  /** Settles when the last host has its result. */
  get ended(): Promise<void> {
    return this.#ended
  }

  start(): View {
    return this.#begin(this.view.hosts)
  }

  /** Without `hostIds`, retries those that failed or were cancelled. */
  retry(hostIds?: readonly string[]): View {
    const { noneLeft } = this.#work
    if (this.view.running) throw errorWithText('BUSY')
    const all: Row<View>[] = this.view.hosts
    const hosts = all.filter(
      ({ hostId, status }) => hostIds?.includes(hostId) ?? (status === 'failed' || status === 'cancelled'),
    )
    if (noneLeft && hosts.length === 0) throw internalError('VALIDATION', noneLeft)
    return this.#begin(hosts)
  }

  cancel(): void {
    this.#run.abort()
    for (const host of this.view.hosts) if (host.status === 'waiting') host.status = 'cancelled'
    this.report()
  }

  /** What the end of the application would cut short. */
  unended(name: string): UnendedRun[] {
    const { running, hosts } = this.view
    const labelsOf = (states: readonly string[]) =>
      hosts.filter(({ status }) => states.includes(status)).map(({ label }) => label)
    return running ? [{ name, begun: labelsOf(BEGUN), waiting: labelsOf(NOT_BEGUN) }] : []
  }

  update<Host extends Row<FleetView>>(host: Host, change: Partial<Host>): void {
    Object.assign(host, change)
    this.#timer ??= setTimeout(() => this.report(), REPORT_MS)
  }

  report(): void {
    clearTimeout(this.#timer)
    this.#timer = undefined
    if (!this.#life.signal.aborted) this.#work.emit(structuredClone(this.view))
  }

  /** Cancels without updating windows. Settles when nothing runs any more. */
  dispose(): Promise<void> {
    this.#life.abort()
    this.cancel()
    return this.#ended
  }

  #begin(hosts: Row<View>[]): View {
    for (const host of hosts) {
      Object.assign(host, this.#work.fresh, { status: 'waiting' })
      delete host.error
    }
    this.view.running = true
    this.#run = new AbortController()
    const first = structuredClone(this.view)
    this.report()
    this.#ended = this.#runAll(hosts.values(), this.#run.signal)
    return first
  }

  async #runAll(queue: Iterable<Row<View>>, signal: AbortSignal): Promise<void> {
    const worker = async () => {
      for (const host of queue) if (!signal.aborted) await this.#runOne(host, signal)
    }
    await Promise.all(Array.from({ length: this.#work.parallel }, worker))
    await this.#work.finish?.(this.#life.signal)
    this.view.running = false
    this.report()
  }

  async #runOne(host: Row<FleetView>, signal: AbortSignal): Promise<void> {
    this.update(host, { status: 'connecting' })
    try {
      await this.#work.perform(host, signal, this.#life.signal)
    } catch (error) {
      this.update(host, signal.aborted ? { status: 'cancelled' } : { status: 'failed', error: toErrorData(error) })
    }
  }
}

/** A host that is named twice counts once. */
export async function waitingHosts<Fields extends object>(
  { label }: Pick<FleetPorts<never>, 'label'>,
  hostIds: string[],
  fields: Fields,
) {
  return Promise.all(
    [...new Set(hostIds)].map(async (hostId) => {
      return { ...fields, hostId, label: await label(hostId), status: 'waiting' as const }
    }),
  )
}

/** What the host is called among others, or its id once it was deleted. */
export async function hostLabel({ entities, hostName }: VelmarchApp, hostId: string): Promise<string> {
  const host = await entities.get(hostId)
  return host?.type === 'host' ? hostName(host) : hostId
}
