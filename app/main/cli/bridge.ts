/*
 * Answers requests from the command line out of the open profile: it lists hosts, queues hosts for
 * a window to open, runs snippets on hosts and copies single files over SFTP. A request is checked
 * by `auth` and served by one of `handlers`, which read records through the `#app` getter, so a
 * locked profile makes them fail. Names given by a person become records through `pick`, and
 * refusals are thrown as `CliHandlerError` before any run or copy starts. Between requests the
 * bridge keeps the queue of hosts waiting for a window, which `take` empties, and one token store.
 */
import { basename } from 'node:path'
import { unlessMissing } from '#core-model/errors'
import { hostNames } from '#core-model/hosts/host-names'
import type { Vault } from '#core-model/records/entities'
import { personalVault } from '#core-model/records/personal-vault'
import { parseVariables } from '#core-model/snippets/snippet-template'
import type { Snippet } from '#core-model/snippets/snippets'
import type { CliArgs } from '#cli/bridge/arguments'
import { checkDownloadTarget, checkUploadSource } from '#cli/bridge/copy-paths'
import { entryAt } from '#cli/bridge/private-folder'
import type { CliContext, CliHandlers, CliPorts } from '#cli/bridge/request'
import { MAX_RESPONSE } from '#cli/bridge/server'
import { CLI_TOKENS_META_KEY, CliTokenStore } from '#cli/bridge/tokens'
import { CliHandlerError } from '#cli/errors'
import type { VelmarchApp } from '#services/app'
import { plaintextExportBlock, teamOfVault } from '#services/account/team-rules'
import { baseNameOf, joinPath } from '#sessions/remote-files'
import type { XferInput } from '#sessions/transfers/service'
import { indexInSlices, mapInSlices } from '#store/time-slice'
import { unavailableError } from '../container/gate.ts'
import type { ProfileContext } from '../context/context.ts'
import { LOCAL, remotePathFor, runTransfer, withChannel } from '../files/copying.ts'
import { joinOutput } from '../fleet/runs.ts'
import type { SnippetService } from '../snippets/service.ts'
import { withHeldPath } from './held-path.ts'

/** Hosts that no window has opened yet. A script that asks for hundreds gets no more tabs than a person can look at. */
const MAX_PENDING = 8
/** What all hosts of a run may print together, in bytes. The core keeps at most 4 MB of each. */
const RUN_OUTPUT_BYTES = 8 * 1024 * 1024
/**
 * The least each host may print, however many share the run. Dividing 8 MiB among 4 hosts gives
 * 2,097,152 bytes each, and 128 hosts reach exactly this floor. With more hosts than that, the
 * floor wins and the total may go beyond `RUN_OUTPUT_BYTES`.
 */
const MIN_OUTPUT_BYTES = 65_536

/** What the command line can do in the open profile. */
export class CliBridge implements Pick<CliPorts, 'auth' | 'handlers'> {
  readonly #context: ProfileContext
  readonly #snippets: SnippetService
  /**
   * Oldest first and at most `MAX_PENDING` long. It lives in memory only, so hosts that no window
   * took are gone once the bridge is.
   */
  #pending: { id: string; label: string }[] = []
  #tokens: CliTokenStore | undefined

  constructor(context: ProfileContext, snippets: SnippetService) {
    this.#context = context
    this.#snippets = snippets
    // Reads the field and not the `tokens` getter, which would create a store just to close it and
    // throws if the profile is locked by then.
    context.onClose('services', () => this.#tokens?.saveDates())
  }

  /**
   * Created on first use and then shared, so that checking tokens, managing them and saving their
   * dates on closing all work on the same store. Reading it throws while the profile is locked,
   * even if the store already exists, because `#app` is read first.
   */
  get tokens(): CliTokenStore {
    const { meta } = this.#app.store
    return (this.#tokens ??= new CliTokenStore({
      load: () => meta.get(CLI_TOKENS_META_KEY),
      save: (records) => meta.set(CLI_TOKENS_META_KEY, records),
    }))
  }

  async auth(token: string): ReturnType<CliPorts['auth']> {
    // The lock has to be tested first: `tokens` throws in a locked profile, and the command should
    // get the reason `locked` as an answer instead.
    return this.#context.isLocked() ? { ok: false, reason: 'locked' } : this.tokens.verify(token)
  }

  /** The hosts to open, given to the first window that asks. */
  take(): { id: string; label: string }[] {
    // `splice(0)` returns the whole queue and empties it in one step, so two windows asking one
    // after the other never open the same host twice. A locked profile gives out nothing but keeps
    // the queue for a later call.
    return this.#context.isLocked() ? [] : this.#pending.splice(0)
  }

  readonly handlers: CliHandlers = {
    'hosts.list': () => this.#listHosts(),

    'terminal.open': async ({ host: name }) => {
      const { id, label } = await this.#host(name)
      // Keeps the newest entries: when a ninth host is added to eight waiting ones, the first of
      // them drops out. The host is queued before the window is activated, so a window that asks
      // at once already finds it.
      this.#pending = [...this.#pending, { id, label }].slice(-MAX_PENDING)
      const { options } = this.#context
      const pageId = options.activateWindow()
      // Without a page id there is nobody to notify, and the host simply stays queued until a
      // window calls `take`.
      if (pageId !== undefined) options.events.emitTo(pageId, 'cli.pending', {})
      return { label }
    },

    'snippet.run': (args, { signal }) => this.#answerable(() => this.#run(args, signal)),
    'sftp.get': (args, context) => this.#answerable(() => this.#download(args, context)),
    'sftp.put': (args, context) => this.#answerable(() => this.#upload(args, context)),
  }

  /**
   * The one gate to the profile's data. Read it again after a wait instead of keeping the result
   * for long, since the profile may have been locked in the meantime.
   */
  get #app(): VelmarchApp {
    if (this.#context.isLocked()) throw unavailableError('locked')
    return this.#context.app
  }

  /** Leaves out the hosts of a team that forbids plain-text exports, or whose policies cannot be read. */
  async #listHosts() {
    const app = this.#app
    const [hosts, vaults] = [await this.#savedHosts(), await app.vaults.list()]
    const teamOf = teamOfVault(vaults)
    const hasTeams = vaults.some(({ teamId }) => teamId !== null)
    // A failure to read the policies becomes `undefined` instead of failing the list. `isKept`
    // then holds back the hosts of every team vault, while those in vaults without a team are
    // still listed.
    const policies = hasTeams ? await app.account.devicePolicies().catch(() => undefined) : undefined
    // True if the hosts of this vault must not be printed. Every doubt about a team vault counts
    // as a ban: unread policies, a block that applies, or a check that throws.
    const isKept = (vaultId: string): boolean => {
      if (teamOf(vaultId) === null) return false
      try {
        return !policies || plaintextExportBlock(policies, teamOf, [vaultId]) !== undefined
      } catch {
        return true
      }
    }
    // Decided once for each vault and not for each host, as all hosts of a vault share the answer.
    const keeping = new Set(vaults.map(({ id }) => id).filter(isKept))
    const shown = hosts.filter(({ vaultId }) => !keeping.has(vaultId))
    return {
      hosts: shown
        .map(({ id, name, address }) => ({ id, label: name, address }))
        .toSorted((one, other) => one.label.localeCompare(other.label)),
      leftOut: hosts.length - shown.length,
    }
  }

  /**
   * Every refusal comes before `runOnHosts`: an unknown or ambiguous name, a snippet that is no
   * command, a text not yet approved, a misspelled variable. One bad host name therefore stops the
   * whole command before it has run anywhere.
   */
  async #run({ snippet: name, hosts: names, vars }: CliArgs['snippet.run'], signal: AbortSignal) {
    const { entities } = this.#app
    const vaults = await this.#app.vaults.list()
    const snippet = pick(await entities.listAll('snippet'), name, (one) => [one.name], NO_SNIPPET, vaults)
    refuseUnlessCommand(snippet)
    if (await this.#snippets.approvals.pending(snippet)) throw new CliHandlerError('FORBIDDEN', UNSEEN_SNIPPET)
    refuseUnknown(snippet, Object.keys(vars))
    const saved = await this.#savedHosts()
    // A set, because the same host may be given twice, for example once by its id and once by its
    // label. It should run the snippet once and count once when the output limit is divided.
    const hostIds = new Set(names.map((host) => pick(saved, host, namesOfHost, NO_HOST, vaults).id))

    const { fleetRuns } = this.#snippets
    const outputs = new Map<string, RunOutput>()
    const { runId } = await this.#snippets.runOnHosts(snippet, vars, [...hostIds], {
      maxBytes: Math.max(MIN_OUTPUT_BYTES, Math.floor(RUN_OUTPUT_BYTES / hostIds.size)),
      // Output is collected here while the run goes on and joined with each host's status at the
      // end. A host that never reports any gets `NO_OUTPUT`.
      take: (hostId, printed, isWhole) =>
        outputs.set(hostId, {
          output: joinOutput(printed),
          stdoutLength: printed.stdout.length,
          stderrLength: printed.stderr.length,
          truncated: !isWhole,
        }),
    })
    const cancel = () => fleetRuns.cancel(runId)
    // An abort that came while the run was being started fires no event for a listener added
    // later, so the signal is tested once by hand.
    if (signal.aborted) cancel()
    signal.addEventListener('abort', cancel)
    // Afterwards, a window may run it again.
    const run = await fleetRuns.ended(runId).finally(() => signal.removeEventListener('abort', cancel))
    const results = run.hosts.map(({ hostId, label, status, exitCode, error }) => {
      return { label, status, exitCode, ...(outputs.get(hostId) ?? NO_OUTPUT), ...(error && { error: error.message }) }
    })
    return { title: snippet.name, hosts: fitted(results) }
  }

  async #download({ host: name, remotePath, localDir, overwrite }: CliArgs['sftp.get'], { token }: CliContext) {
    // Kept as a function because it is needed twice: here for an early refusal before any
    // connection is made, and again by `withHeldPath` around the copy itself.
    const check = (dir: string) => checkDownloadTarget(folderOf(token), dir, baseNameOf(remotePath))
    const target = await check(localDir)
    const { id, label } = await this.#host(name)
    // Answers without connecting to the host if the file is already there. The copy below still
    // uses `skip`, which covers a file that appears after this test.
    if (!overwrite && (await entryAt(target))) return { label, path: target, bytes: 0, skipped: true }
    return this.#withFiles(id, async (remote, home) => {
      const path = remotePathFor(remotePath, home)
      const core = await this.#context.core()
      const found = await unlessMissing(core.methods['fs.stat']({ target: remote, path, follow: true }))
      // Refuses a missing path and a folder alike, so one command copies exactly one file.
      if (found?.entry.type !== 'file') throw new CliHandlerError('NOT_FOUND', `${path} is not a file on this host`)
      const copied = await withHeldPath(localDir, check, (dir) =>
        this.#copy({
          src: { target: remote, paths: [path] },
          dst: { target: LOCAL, dir },
          conflict: overwrite ? 'replace' : 'skip',
        }),
      )
      return { label, path: target, ...copied }
    })
  }

  async #upload({ host: name, localPath, remoteDir, overwrite }: CliArgs['sftp.put'], { token }: CliContext) {
    const check = (path: string) => checkUploadSource(folderOf(token), path)
    const source = await check(localPath)
    const { id, label } = await this.#host(name)
    return this.#withFiles(id, async (remote, home) => {
      const dir = remotePathFor(remoteDir, home)
      const core = await this.#context.core()
      const found = await unlessMissing(core.methods['fs.stat']({ target: remote, path: dir, follow: true }))
      // The remote folder must exist beforehand. It is not created, so a mistyped folder ends in
      // an error and not in a file at an unexpected place.
      if (found?.entry.type !== 'dir') throw new CliHandlerError('NOT_FOUND', `There is no folder ${dir} on this host`)
      const copied = await withHeldPath(source, check, (path) =>
        this.#copy({
          src: { target: LOCAL, paths: [path] },
          dst: { target: remote, dir },
          conflict: overwrite ? 'replace' : 'skip',
        }),
      )
      // The result is named after the checked source path, not after the path that `withHeldPath`
      // hands to the copy.
      return { label, path: joinPath(dir, basename(source)), ...copied }
    })
  }

  /** Runs to its end even if the command is interrupted. */
  async #copy(input: XferInput): Promise<{ bytes: number; skipped: boolean }> {
    const { transfers } = await this.#context.sessions()
    const view = await runTransfer(transfers, { ...input, isTemporary: true }, new AbortController().signal, () => {})
    // A transfer that fails does so through its status, not by throwing, so it is turned into an
    // error here. A skipped file still has the status `ok` and is reported through `skipped`.
    if (view.status !== 'ok')
      throw new CliHandlerError('FAILED', view.error?.message ?? `The copy ended with the status “${view.status}”`)
    return { bytes: view.totalBytes, skipped: view.skipped > 0 }
  }

  async #withFiles<Value>(
    hostId: string,
    work: (target: { kind: 'sftp'; sftpId: string }, home: string) => Promise<Value>,
  ): Promise<Value> {
    const sessions = await this.#context.sessions()
    // The signal belongs to a controller that nobody keeps, so it never aborts: an interrupted
    // command does not close the channel under a running copy.
    return withChannel(sessions, sessions.sftps.openFor({ hostId }), new AbortController().signal, work)
  }

  async #host(name: string) {
    return pick(await this.#savedHosts(), name, namesOfHost, NO_HOST, await this.#app.vaults.list())
  }

  /** With what each is called among the others. A login never tells them apart here, since no token gives one out. */
  async #savedHosts() {
    const { entities, vaults } = this.#app
    const hosts = await entities.listAll('host')
    // A host's name depends on its neighbours, so all hosts, groups and vaults go in even when a
    // single host is wanted. Matching against these names lets a person type what `hosts.list`
    // printed.
    const nameOf = hostNames({
      hosts: await indexInSlices(hosts, ({ id }) => id),
      groups: await indexInSlices(await entities.listAll('group'), ({ id }) => id),
      vaults: await vaults.list(),
    })
    return mapInSlices(hosts, (host) => ({ ...host, name: nameOf(host) }))
  }

  /**
   * Brings a window to the front if a question comes up, such as for a password: the person is looking at their
   * terminal.
   */
  async #answerable<Value>(work: () => Promise<Value>): Promise<Value> {
    const stop = this.#context.prompts.onAsked(() => void this.#context.options.activateWindow())
    // `finally` ends the listening whether the work succeeds or fails. Otherwise, later questions
    // unrelated to a command would bring a window to the front too.
    return work().finally(stop)
  }
}

/** Older versions of the command print `output`. Its beginning went to standard output, its end to standard error. */
interface RunOutput {
  output: string
  stdoutLength: number
  stderrLength: number
  truncated: boolean
}
const NO_OUTPUT: RunOutput = { output: '', stdoutLength: 0, stderrLength: 0, truncated: false }

interface Kind {
  what: string
  /** A command that says more. */
  listedBy: string
}
const NO_HOST: Kind = { what: 'host', listedBy: 'velmarch-cli hosts' }
/** As it is listed, and its label, which others may have too. */
const namesOfHost = ({ name, label }: { name: string; label: string }) => [name, label] as const
const UNSEEN_SNIPPET =
  'Other people can change this snippet, and you have not approved its current text on this device. Run it once in Velmarch, from the palette or with its shortcut, to review it.'
const NO_SNIPPET: Kind = { what: 'snippet', listedBy: 'velmarch-cli help' }

/**
 * By id, else by its name in the personal vault, else in the others. An exact name comes before one in another letter
 * case, but never before one's own record.
 */
export function pick<Item extends { id: string; vaultId: string }>(
  items: readonly Item[],
  given: string,
  namesOf: (item: Item) => readonly [string, ...string[]],
  { what, listedBy }: Kind,
  vaults: readonly Vault[],
): Item {
  // An id wins over everything, even over another record that has this text as its name. That
  // makes the id the way out of an `AMBIGUOUS` error.
  const byId = items.find(({ id }) => id === given)
  if (byId) return byId
  const alike = items.filter((item) => namesOf(item).some((name) => name.toLowerCase() === given.toLowerCase()))
  // Without a personal vault the comparison is with `undefined`, nothing matches, and all vaults
  // are treated alike.
  const own = alike.filter(({ vaultId }) => vaultId === personalVault(vaults)?.id)
  const named = own.length > 0 ? own : alike
  // Letter case is weighed only among what is left by now. Given `web`, a personal `Web` is chosen
  // over a team's `web`, but if the personal vault holds both `Web` and `web`, the exact `web`
  // wins.
  const exact = named.filter((item) => namesOf(item).includes(given))
  const [found, ...others] = exact.length > 0 ? exact : named
  if (!found) throw new CliHandlerError('NOT_FOUND', `No ${what} has the name or id ${given} (see \`${listedBy}\`)`)
  if (others.length === 0) return found
  const vaultNames = new Map(vaults.map(({ id, name }) => [id, name]))
  const matches = [found, ...others].map(
    (item) => `${namesOf(item)[0]} in ${vaultNames.get(item.vaultId)} (${item.id})`,
  )
  throw new CliHandlerError('AMBIGUOUS', `More than one ${what} has that name. Use the id: ${matches.join(', ')}`)
}

/**
 * A snippet without a `kind` counts as a command. Notes get a message of their own, and any other
 * kind gets the general one.
 */
function refuseUnlessCommand({ kind = 'command' }: Snippet): void {
  if (kind === 'note') throw new CliHandlerError('FAILED', 'This snippet is a note, and notes cannot be run')
  if (kind !== 'command') throw new CliHandlerError('FAILED', 'Only command snippets can be run from the command line')
}

/** A misspelled name would leave the variable with its default. */
function refuseUnknown({ script }: Snippet, names: string[]): void {
  const known = parseVariables(script).map(({ name }) => name)
  const unknown = names.filter((name) => !known.includes(name))
  if (unknown.length === 0) return
  const hint = known.length > 0 ? `It has: ${known.join(', ')}` : 'It has no variables'
  throw new CliHandlerError('NOT_FOUND', `The snippet has no variable ${unknown.join(', ')}. ${hint}`)
}

/**
 * Files may be copied only with a token that has a folder. Both copy commands call this within
 * their first check, so a token without one is refused before a host is looked up.
 */
function folderOf({ folder }: CliContext['token']): string {
  if (folder !== null) return folder
  const message = 'This token has no folder for files. Create a new token in Settings › CLI tokens.'
  throw new CliHandlerError('FORBIDDEN', message)
}

/** Only the ends, so that the answer fits: if it failed, a script would run everything again. */
export function fitted<Result extends RunOutput>(results: Result[]): Result[] {
  // The rest of an answer is small, and JSON writes one character as at most six.
  const share = Math.floor(MAX_RESPONSE / 2 / results.length)
  // Each result may take an equal part of half the response, and what a short output leaves unused
  // is not passed on to longer ones. An output that fits once written as JSON stays untouched.
  return results.map((result) => {
    if (JSON.stringify(result.output).length <= share) return result
    // Dividing by six makes the cut hold even if every character has to be escaped: a share of
    // 600,000 keeps the last 100,000 characters.
    const output = result.output.slice(-Math.floor(share / 6))
    // The cut takes from the front, where standard output is, so that part shrinks first. With 100
    // characters of output and 50 of errors, keeping 60 drops 90: 10 and 50 remain. Keeping 30
    // leaves 0 and 30, so the two lengths still add up to the text.
    const stdoutLength = Math.max(0, result.stdoutLength - (result.output.length - output.length))
    const stderrLength = Math.min(result.stderrLength, output.length)
    return { ...result, output, stdoutLength, stderrLength, truncated: true }
  })
}
