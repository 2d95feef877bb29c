import { errorWithText } from '#core-model/error-text'
import type { FleetRunView } from '#contract/ipc/views/fleet'
import { internalError, isVelmarchError } from '#core-model/errors'
import { newId } from '#core-model/ids'
import { outputPreview } from '#core-model/snippets/output-preview'
import type { LoginShell } from '#core-model/snippets/snippet-template'
import type { Params, Result } from '#rpc/methods'
import { throwIfCancelled } from '#sessions/connect/cancel'
import { toErrorData } from '#sessions/connect/errors'
import { withHostConnection } from '#sessions/session/host-ops'
import { waitForCleanup } from '../files/copying.ts'
import type { UnendedRun } from './cut-short.ts'
import { FleetJob, type FleetPorts, waitingHosts } from './job.ts'

/** The output kept of each host, in bytes. The reason for a failure is at the end. */
const FLEET_RUN_MAX_OUTPUT = 65_536

const RUN_PARALLEL = 4

const READY_MARK = '@SCRIPT?@'
/** Startup files that print commands must not print the mark. In zsh, two single quotes may stand for one. */
const PRINT_MARK = `printf %s '@SCRIPT'"?@"`
/**
 * By login shell, what runs the script that it reads. As an argument, a script with a password would be on the host's
 * process list. The script itself gets no input.
 */
const RUN_INPUT = {
  posix: `${PRINT_MARK}; eval "$(cat)" </dev/null`,
  // Its "eval" reports success if a file cannot be opened.
  fish: `${PRINT_MARK}; source -`,
}

/** Each may hold the output of hundreds of hosts. */
const FINISHED_KEPT = 20
const NOT_RUN = { exitCode: null, durationMs: null, preview: [], truncated: false }

type Host = FleetRunView['hosts'][number]

/** For a program, which needs more of the output than a person reads. */
export interface FullOutput {
  maxBytes: number
  /** Called for each host whose command has ended. `isWhole` is false if it was too long, or no UTF-8 text. */
  take(hostId: string, printed: Printed, isWhole: boolean): void
}

type Printed = Pick<Result<'exec.run'>, 'stdout' | 'stderr'>

interface RunRequest {
  title: string
  hostIds: string[]
  /** Called when it is the host's turn, and again at every rerun. */
  script: (hostId: string, login: LoginShell) => Promise<string>
  output?: FullOutput | undefined
}

interface Run {
  job: FleetJob<FleetRunView>
  request: RunRequest
  /** By host. */
  output: Map<string, string>
}

interface FleetRunPorts extends FleetPorts<FleetRunView> {
  /** The command has begun on a host. Its view follows later, with others. */
  onBegun(): void
}

/** Runs a command on many hosts, each on a channel of its own. Nothing is typed into a terminal. */
export class FleetRuns {
  readonly #ports: FleetRunPorts
  /** In the order in which they were started. */
  readonly #runs = new Map<string, Run>()

  constructor(ports: FleetRunPorts) {
    this.#ports = ports
  }

  async start(request: RunRequest): Promise<FleetRunView> {
    const { title, hostIds } = request
    if (hostIds.length === 0) throw internalError('VALIDATION', 'No hosts to run on')
    const hosts = await waitingHosts(this.#ports, hostIds, NOT_RUN)
    const runId = newId()
    const job = new FleetJob<FleetRunView>(
      { runId, title, hosts, running: true, startedAt: Date.now() },
      {
        noneLeft: 'There are no hosts to run on again',
        fresh: NOT_RUN,
        parallel: RUN_PARALLEL,
        emit: (view) => {
          if (!view.running) this.#forgetOldest()
          this.#ports.emit(view)
        },
        perform: (host, signal, closing) => this.#runOn(run, host, signal, closing),
      },
    )
    const run: Run = { job, request, output: new Map() }
    this.#runs.set(runId, run)
    return job.start()
  }

  /** Runs the same command again. Without `hostIds`, where it failed or never started. */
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

  /** Ends the command that runs on the host. A part of it that runs as another user may go on. */
  async stop(runId: string, hostId: string): Promise<void> {
    const { job } = this.#run(runId)
    const host = job.view.hosts.find((one) => one.hostId === hostId)
    if (host?.status !== 'running') return
    job.update(host, { stop: 'requested' })
    const core = await this.#ports.core()
    const { stopped } = await core.request('exec.stop', { execId: execIdOf(runId, hostId) })
    if (!stopped && host.status === 'running') job.update(host, { stop: 'refused' })
  }

  /** Its last state, also if a window dismisses it at once. */
  async ended(runId: string): Promise<FleetRunView> {
    const { job } = this.#run(runId)
    await job.ended
    return structuredClone(job.view)
  }

  unended(): UnendedRun[] {
    return [...this.#runs.values()].flatMap(({ job }) => job.unended(job.view.title))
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
    { job, request: { script: scriptFor, output: full }, output }: Run,
    host: Host,
    signal: AbortSignal,
    closing: AbortSignal,
  ): Promise<void> {
    const { hostId } = host
    const { connections, osDetect } = await this.#ports.sessions()
    await withHostConnection(
      connections,
      hostId,
      async (connection) => {
        const { login, ignored } = await osDetect.requireShell(connection)
        const script = await scriptFor(hostId, login)
        if (script.trim() === '') throw internalError('VALIDATION', 'Nothing to run')
        throwIfCancelled(signal)
        const startedAt = performance.now()
        job.update(host, { status: 'running', runningSince: Date.now() })
        this.#ports.onBegun()
        const run = (how: Pick<Params<'exec.run'>, 'command' | 'stdin' | 'readyMark'>) => {
          const limits = { maxOutputBytes: full?.maxBytes ?? FLEET_RUN_MAX_OUTPUT, keepEnd: true }
          return connections.exec(connection, { ...how, ...limits, execId: execIdOf(job.view.runId, hostId) }, closing)
        }
        let end: Partial<Host>
        try {
          const asArgument = { command: script }
          let result = await run(
            login ? { command: RUN_INPUT[login], stdin: script, readyMark: READY_MARK } : asArgument,
          )
          // csh has another syntax, so it fails before it begins. Then the script goes there as with `ssh`.
          if (!result.isReady && result.exitCode && !host.stop) result = await run(asArgument)
          const hasBegun = result.isReady && (login !== null || result.stdout !== ignored)
          const all = joinOutput(result)
          full?.take(hostId, result, !result.truncated && result.isText)
          const text = full ? lastBytes(all) : all
          output.set(hostId, text)
          end = {
            ...(hasBegun || result.exitCode !== 0 ? endOf(result, host.stop) : NOT_BEGUN),
            ...(result.exitCode !== null && { durationMs: Math.round(performance.now() - startedAt) }),
            preview: outputPreview(text),
            truncated: result.truncated || text.length < all.length,
          }
        } catch (error) {
          // It has not begun.
          if (isVelmarchError(error, 'CHANNEL_OPEN_FAILED')) throw error
          end = LOST
        }
        // Also in a cancelled run: what has ended keeps its result.
        job.update(host, { ...end, runningSince: undefined, stop: undefined })
      },
      { jobId: job.view.runId, signal },
    )
  }

  #run(runId: string): Run {
    const run = this.#runs.get(runId)
    if (!run) throw errorWithText('NOT_FOUND_record', { id: runId })
    return run
  }

  #forgetOldest(): void {
    const finished = [...this.#runs].filter(([, { job }]) => !job.view.running)
    for (const [runId] of finished.slice(0, -FINISHED_KEPT)) this.#runs.delete(runId)
  }
}

const execIdOf = (runId: string, hostId: string): string => `${runId}/${hostId}`

const unknownEnd = (why: 'COMMAND_LOST' | 'COMMAND_STOPPED_PARTLY'): Partial<Host> => ({
  status: 'unknown',
  error: toErrorData(errorWithText(why)),
})

/** The command may have gone on without its connection, so it is neither done nor failed. */
const LOST = unknownEnd('COMMAND_LOST')

const NOT_BEGUN: Partial<Host> = { status: 'failed', error: toErrorData(errorWithText('COMMAND_NOT_BEGUN')) }

function endOf({ exitCode, signal }: Result<'exec.run'>, stop: Host['stop']): Partial<Host> {
  if (exitCode !== null) return { status: exitCode === 0 ? 'done' : 'failed', exitCode }
  if (!signal) return LOST
  if (stop === 'refused') return unknownEnd('COMMAND_STOPPED_PARTLY')
  const error = stop ? errorWithText('COMMAND_STOPPED') : errorWithText('COMMAND_SIGNAL', { signal })
  return { status: 'failed', error: toErrorData(error) }
}

function lastBytes(text: string): string {
  if (text.length <= FLEET_RUN_MAX_OUTPUT) return text
  // A copy: a part of a string keeps the whole one in memory.
  return Buffer.from(text.slice(-FLEET_RUN_MAX_OUTPUT)).toString()
}

export function joinOutput({ stdout, stderr }: Printed): string {
  return stdout && stderr && !stdout.endsWith('\n') ? `${stdout}\n${stderr}` : stdout + stderr
}
