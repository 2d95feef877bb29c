import type { PullView, PushView } from '#contract/ipc/views/fleet'
import { VelmarchError } from '#core-model/errors'
import { toErrorData } from '#sessions/connect/errors'
import { joinPath } from '#sessions/remote-files'
import type { CorePorts } from './copying.ts'

/** A view has up to 500 rows and goes whole to every window, so changes of rows are gathered for this long. */
const REPORT_MS = 250

export interface FleetPorts<View> extends CorePorts {
  label(hostId: string): Promise<string>
  emit(view: View): void
}

type Row<View extends PushView | PullView> = View['hosts'][number]

interface FleetWork<View extends PushView | PullView> {
  kind: 'push' | 'pull'
  /** How many hosts at a time. */
  parallel: number
  emit(view: View): void
  /** Takes a host from "connecting" to its end. */
  copy(host: Row<View>, signal: AbortSignal): Promise<void>
  /** After the last host, also of a cancelled run. The signal says that the profile closes. */
  finish?(signal: AbortSignal): Promise<void>
}

/** One file's way to or from many hosts: who is next, what is cancelled or run again, and when windows hear of it. */
export class FleetJob<View extends PushView | PullView> {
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

  start(): View {
    return this.#begin(this.view.hosts)
  }

  /** Without hosts, those that failed or were cancelled. */
  retry(hostIds?: readonly string[]): View {
    if (this.view.running) throw new VelmarchError('BUSY', `This ${this.#work.kind} is still running`)
    const hosts: Row<View>[] = this.view.hosts
    return this.#begin(
      hosts.filter(
        ({ hostId, status }) => hostIds?.includes(hostId) ?? (status === 'failed' || status === 'cancelled'),
      ),
    )
  }

  cancel(): void {
    this.#run.abort()
    for (const host of this.view.hosts) if (host.status === 'waiting') host.status = 'cancelled'
    this.report()
  }

  update<Host extends Row<PushView | PullView>>(host: Host, change: Partial<Host>): void {
    Object.assign(host, change)
    this.#timer ??= setTimeout(() => this.report(), REPORT_MS)
  }

  report(): void {
    clearTimeout(this.#timer)
    this.#timer = undefined
    if (!this.#life.signal.aborted) this.#work.emit(structuredClone(this.view))
  }

  /** Cancels without a word to windows, and ends when nothing runs any more. */
  dispose(): Promise<void> {
    this.#life.abort()
    this.cancel()
    return this.#ended
  }

  #begin(hosts: Row<View>[]): View {
    for (const host of hosts) {
      Object.assign(host, { status: 'waiting', bytesDone: 0 })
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

  async #runOne(host: Row<PushView | PullView>, signal: AbortSignal): Promise<void> {
    this.update(host, { status: 'connecting' })
    try {
      await this.#work.copy(host, signal)
    } catch (error) {
      this.update(host, signal.aborted ? { status: 'cancelled' } : { status: 'failed', error: toErrorData(error) })
    }
  }
}

/** A host that is named twice counts once. */
export async function waitingHosts(ports: Pick<FleetPorts<never>, 'label'>, hostIds: string[], totalBytes: number) {
  return Promise.all(
    [...new Set(hostIds)].map(async (hostId) => {
      return { hostId, label: await ports.label(hostId), status: 'waiting' as const, bytesDone: 0, totalBytes }
    }),
  )
}

/** What does not begin with "/" lies in the home folder of each host. */
export function remotePathFor(given: string, home: string): string {
  const path = given.trim()
  if (path === '' || path === '~') return home
  return path.startsWith('/') ? path : joinPath(home, path.replace(/^~\//, ''))
}
