import { errorWithText } from '#core-model/error-text'
import type { FleetRunView } from '#contract/ipc/views/fleet'
import {
  builtinsIn,
  type LoginShell,
  renderSnippet,
  type SnippetBuiltins,
  snippetBuiltins,
  withLoginShell,
} from '#core-model/snippets/snippet-template'
import type { Snippet } from '#core-model/snippets/snippets'
import type { VelmarchApp } from '#services/app'
import { toErrorData } from '#sessions/connect/errors'
import { MacroRunner } from '#sessions/macros/runner'
import { lookupMacroSecret } from '#sessions/macros/secret'
import type { SessionExtras } from '#sessions/typing/session-extras'
import type { FilledScript } from '#sessions/typing/snippet-runner'
import { unavailableError } from '../container/gate.ts'
import type { ProfileContext } from '../context/context.ts'
import type { RunNotes, UnendedRun } from '../fleet/cut-short.ts'
import { hostLabel } from '../fleet/job.ts'
import { FleetRuns, type FullOutput } from '../fleet/runs.ts'
import { SnippetApprovals } from './approval.ts'

type Values = Readonly<Record<string, string>>

/** A snippet for which a terminal was opened. */
export interface TerminalRun {
  name: string
  /** What the terminal's host is called. */
  host: string
  snippet: FilledScript
}

/** The macros of one profile, and its snippet runs on many hosts. */
export class SnippetService {
  readonly approvals: SnippetApprovals
  readonly macros = new MacroRunner()
  readonly fleetRuns: FleetRuns
  readonly #context: ProfileContext
  readonly #notes: RunNotes
  /** The snippets that are yet to be typed whole into a new terminal, by session id. */
  readonly #waiting = new Map<string, TerminalRun & { cancelling: AbortController; hasBegun: boolean }>()

  constructor(context: ProfileContext, notes: RunNotes) {
    const { events } = context.options
    this.#context = context
    this.#notes = notes
    notes.add(() => [...this.#unendedMacros(), ...this.#unendedInTerminals(), ...this.fleetRuns.unended()])
    this.approvals = new SnippetApprovals(context)
    this.fleetRuns = new FleetRuns({
      core: () => context.core(),
      sessions: () => context.sessions(),
      label: (hostId) => hostLabel(context.app, hostId),
      onBegun: () => notes.update(),
      emit: (view) => {
        events.emit('fleet.run.state', view)
        notes.update()
      },
    })
    this.macros.onState((view) => {
      events.emit('macro.state', view)
      notes.update()
    })

    context.on('locked', () => this.macros.setLocked(true))
    context.on('unlocked', () => this.macros.setLocked(false))
    context.on('coreCrashed', () => this.macros.closeAll())
    context.onClose('services', () => {
      this.macros.cancelAll()
      return this.fleetRuns.dispose()
    })
  }

  #unendedMacros(): UnendedRun[] {
    return [...this.macros.running].map(([sessionId, name]) => {
      return { name, begun: [this.#context.liveSessions?.find(sessionId)?.label ?? ''], waiting: [] }
    })
  }

  #unendedInTerminals(): UnendedRun[] {
    const runs = Map.groupBy(this.#waiting.values(), ({ name }) => name)
    return Array.from(runs, ([name, terminals]) => {
      const hostsWhere = (isMeant: boolean) =>
        terminals.filter(({ hasBegun }) => hasBegun === isMeant).map(({ host }) => host)
      return { name, begun: hostsWhere(true), waiting: hostsWhere(false) }
    })
  }

  /**
   * Each host gets the script with its own values filled in. With `output`, a program has asked and not a person: its
   * values may come from anywhere, so each is inserted as one word and never becomes a command.
   */
  runOnHosts({ name, script }: Snippet, values: Values, hostIds: string[], output?: FullOutput): Promise<FleetRunView> {
    return this.fleetRuns.start({
      title: name,
      hostIds,
      output,
      script: async (hostId, login) => {
        const builtins = withLoginShell((await builtinsOf(this.#context.app, hostId)) ?? {}, login)
        return renderSnippet(script, values, builtins, { quotesValues: output !== undefined })
      },
    })
  }

  /** Runs a snippet in a terminal that was just opened for it, and tells the windows what became of it. Never rejects. */
  async runInNewTerminal(extras: SessionExtras, sessionId: string, run: TerminalRun): Promise<void> {
    const cancelling = new AbortController()
    const waiting = { ...run, cancelling, hasBegun: false }
    this.#waiting.set(sessionId, waiting)
    this.#notes.update()
    const onBegun = () => {
      waiting.hasBegun = true
      this.#notes.update()
    }
    const typed = await extras
      .runOnReady(sessionId, run.snippet, { cancelled: cancelling.signal, onBegun })
      .catch((error: unknown) => ({ problem: null, hasBegun: false, error: toErrorData(error) }))
    this.#waiting.delete(sessionId)
    this.#notes.update()
    this.#context.options.events.emit('snippets.ran', { sessionId, ...typed })
  }

  /** The sessions whose snippet has not been typed yet. */
  get waitingIn(): ReadonlySet<string> {
    return new Set(this.#waiting.keys())
  }

  cancelRun(sessionId: string): void {
    this.#waiting.get(sessionId)?.cancelling.abort()
  }

  startMacro({ name, script, vaultId }: Snippet, values: Values, sessionId: string): { runId: string } {
    const { app, liveSessions: sessions } = this.#context
    const session = sessions?.find(sessionId)
    if (!sessions || !session?.isAttached) throw errorWithText('NOT_FOUND_terminal', { sessionId })
    // The application may have been locked since the person asked.
    if (this.#context.isLocked()) throw unavailableError('locked')
    const loginShell = () => sessions.osDetect.loginShell(session.origin)
    const run = this.macros.start(sessions, session, {
      name,
      script,
      render: async (text) =>
        renderSnippet(text, values, await this.builtins(session.hostId, text, loginShell), { interactive: true }),
      secret: async (kind, label) => lookupMacroSecret(app.entities, vaultId, kind, label, await session.secretScope()),
    })
    if (!run) throw errorWithText('VALIDATION_macroRuns')
    return { runId: run.runId }
  }

  /** The values of the host's variables in the script. Only asks for the login shell if it is needed. */
  async builtins(
    hostId: string | null | undefined,
    script: string,
    loginShell: () => Promise<LoginShell>,
  ): Promise<SnippetBuiltins> {
    const builtins = hostId && builtinsIn(script).length > 0 && (await builtinsOf(this.#context.app, hostId))
    return builtins ? withLoginShell(builtins, await loginShell()) : {}
  }
}

/** Without the login shell. Undefined if there is no host with this id. */
export async function builtinsOf(
  { entities, hosts }: VelmarchApp,
  hostId: string,
): Promise<SnippetBuiltins | undefined> {
  const host = await entities.get(hostId)
  if (host?.type !== 'host') return undefined
  const { effectiveUsername, sshPort } = await hosts.resolve(hostId)
  return snippetBuiltins(host, effectiveUsername.value, sshPort.value)
}
