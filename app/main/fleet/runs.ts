import type { FleetRunView } from '#contract/ipc/views/fleet'
import { VelmarchError } from '#core-model/errors'
import { newId } from '#core-model/ids'
import { outputPreview } from '#core-model/snippets/output-preview'
import type { LoginShell } from '#core-model/snippets/snippet-template'
import type { Result } from '#rpc/methods'
import { validationError } from '#services/vault-rules'
import { throwIfCancelled } from '#sessions/connect/cancel'
import { connectionLost } from '#sessions/connect/errors'
import { withHostConnection } from '#sessions/session/host-ops'
import { waitForCleanup } from '../files/copying.ts'
import { FleetJob, type FleetPorts, waitingHosts } from './job.ts'

/** For each host. A command that asks a question gets no input, and some wait for it anyway. */
const FLEET_RUN_TIMEOUT_MS = 120_000
/** The output kept of each host, in bytes. */
const FLEET_RUN_MAX_OUTPUT = 65_536

const RUN_PARALLEL = 4
/** Each may hold the output of hundreds of hosts. */
const FINISHED_KEPT = 20
const NOT_RUN = { exitCode: null, durationMs: null, preview: [], truncated: false }

interface RunRequest {
  title: string
  hostIds: string[]
  /** Called when it is the host's turn, and again at every rerun. `loginShell` runs a command on the host. */
  command: (hostId: string, loginShell: () => Promise<LoginShell>) => Promise<string>
}

interface Run {
  job: FleetJob<FleetRunView>
  command: RunRequest['command']
  /** The full output by host. */
  output: Map<string, string>
}

/** Runs a command on many hosts, each on a channel of its own. Nothing is typed into a terminal. */
export class FleetRuns {
  readonly #ports: FleetPorts<FleetRunView>
  readonly #timeoutMs: number
  /** In the order in which they were started. */
  readonly #runs = new Map<string, Run>()

  constructor(ports: FleetPorts<FleetRunView>, timeoutMs = FLEET_RUN_TIMEOUT_MS) {
    this.#ports = ports
    this.#timeoutMs = timeoutMs
  }

  async start({ title, hostIds, command }: RunRequest): Promise<FleetRunView> {
    if (hostIds.length === 0) throw validationError('No hosts to run on')
    const hosts = await waitingHosts(this.#ports, hostIds, NOT_RUN)
    const runId = newId()
    const job = new FleetJob<FleetRunView>(
      { runId, title, hosts, running: true, startedAt: Date.now() },
      {
        busy: 'This run is still going',
        noneLeft: 'No host to run again',
        fresh: NOT_RUN,
        parallel: RUN_PARALLEL,
        emit: (view) => {
          if (!view.running) this.#forgetOldest()
          this.#ports.emit(view)
        },
        perform: (host, signal, closing) => this.#runOn(run, host, signal, closing),
      },
    )
    const run: Run = { job, command, output: new Map() }
    this.#runs.set(runId, run)
    return job.start()
  }

  /** Runs the same command again. Without `hostIds`, on those that failed or were cancelled. */
  rerun(runId: string, hostIds?: string[]): FleetRunView {
    const run = this.#run(runId)
    const view = run.job.retry(hostIds)
    for (const host of view.hosts) if (host.status === 'waiting') run.output.delete(host.hostId)
    this.#runs.delete(runId)
    this.#runs.set(runId, run)
    return view
  }

  /** A command that is already running finishes: stopped half way, it could leave its host in any state. */
  cancel(runId: string): void {
    this.#run(runId).job.cancel()
  }

  list(): FleetRunView[] {
    return [...this.#runs.values()].map(({ job }) => structuredClone(job.view))
  }

  output(runId: string, hostId: string): string {
    return this.#run(runId).output.get(hostId) ?? ''
  }

  /** Ignored while it runs. */
  forget(runId: string): void {
    if (!this.#runs.get(runId)?.job.view.running) this.#runs.delete(runId)
  }

  dispose(): Promise<void> {
    return waitForCleanup([...this.#runs.values()].map(({ job }) => job.dispose()))
  }

  async #runOn(
    { job, command: commandFor, output }: Run,
    host: FleetRunView['hosts'][number],
    signal: AbortSignal,
    closing: AbortSignal,
  ): Promise<void> {
    const { hostId } = host
    const { connections, osDetect } = await this.#ports.sessions()
    await withHostConnection(
      connections,
      hostId,
      async (connection) => {
        const command = await commandFor(hostId, () => osDetect.loginShell(connection))
        if (command.trim() === '') throw validationError('Nothing to run')
        throwIfCancelled(signal)
        job.update(host, { status: 'running' })
        const startedAt = performance.now()
        const limits = { timeoutMs: this.#timeoutMs, maxOutputBytes: FLEET_RUN_MAX_OUTPUT }
        const result = await connections.exec(connection, { command, ...limits }, closing)
        const durationMs = Math.round(performance.now() - startedAt)

        const text = joinOutput(result)
        output.set(hostId, text)
        const { exitCode, truncated } = result
        job.update(host, { preview: outputPreview(text), truncated })
        if (exitCode === null) throw this.#unfinished(result, durationMs)
        const status = exitCode === 0 ? 'done' : 'failed'
        job.update(host, { status: signal.aborted ? 'cancelled' : status, exitCode, durationMs })
      },
      signal,
    )
  }

  /** Why there is no exit code. */
  #unfinished({ signal }: Result<'exec.run'>, durationMs: number): VelmarchError {
    if (signal) return new VelmarchError('SIGNAL', `The command was ended by the signal ${signal}`, { signal })
    if (durationMs < this.#timeoutMs) return connectionLost('The connection ended before the command did')
    const seconds = this.#timeoutMs / 1000
    return new VelmarchError('TIMEOUT', `The command did not end within ${seconds} seconds and was stopped`, {
      seconds,
    })
  }

  #run(runId: string): Run {
    const run = this.#runs.get(runId)
    if (!run) throw new VelmarchError('NOT_FOUND', `No run ${runId}`)
    return run
  }

  #forgetOldest(): void {
    const finished = [...this.#runs].filter(([, { job }]) => !job.view.running)
    for (const [runId] of finished.slice(0, -FINISHED_KEPT)) this.#runs.delete(runId)
  }
}

function joinOutput({ stdout, stderr }: Pick<Result<'exec.run'>, 'stdout' | 'stderr'>): string {
  return stdout && stderr && !stdout.endsWith('\n') ? `${stdout}\n${stderr}` : stdout + stderr
}
