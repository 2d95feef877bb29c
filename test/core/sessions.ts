/*
 * Sets up the session services for tests in two layers. `openPorts` opens a profile and adds the
 * dependencies that need no core; `startSessions` puts a core and a session manager on top, with
 * helpers that save a server as a host and open a terminal. Questions go to `ScriptedPrompts`,
 * which records them and answers from a table that tests can change. Both functions register their
 * cleanup with vitest, so they have to be called while a test runs.
 */
import { setTimeout as delay } from 'node:timers/promises'
import { onTestFinished } from 'vitest'
import type { SshKey } from '#core-model/keys/credentials'
import type { Vault } from '#core-model/records/entities'
import type { ConfigOverrides } from '#core-model/hosts/host-config'
import type { Host } from '#core-model/hosts/hosts'
import type { PromptKind, PromptPayload, PromptResponse } from '#core-model/connect/prompts'
import type { SessionOpenRequest, SessionProtocol, SessionTarget } from '#core-model/connect/session-request'
import type { AppOpenOptions } from '#services/app'
import type { Prompts } from '#sessions/connect/ports'
import { SessionManager, type SessionManagerOptions } from '#sessions/session/manager'
import type { SessionEvent } from '#sessions/session/records'
import { profileDeps } from '../../app/main/container/session-deps.ts'
import { startCore } from './core.ts'
import { openProfile } from '../profile/profile.ts'
import { hostIn, keyIn } from '../profile/records.ts'
import { type SshServer, TEST_PASSWORD } from '../servers/sshd.ts'

/**
 * Ties each kind of question to its own payload and response. A kind may be left out, and then
 * `request` fails for it.
 */
type Answers = {
  [Kind in PromptKind]?: (payload: PromptPayload<Kind>) => PromptResponse<Kind> | Promise<PromptResponse<Kind>>
}

/** Answers questions: trusts every new host and knows the test user's password. Tests can change `answers`. */
export class ScriptedPrompts implements Prompts {
  readonly answers: Answers = {
    'hostkey-new': () => ({ accept: true }),
    auth: () => ({ answers: [TEST_PASSWORD] }),
  }
  /** Every question so far. */
  readonly asked: { kind: PromptKind; payload: PromptPayload<PromptKind> }[] = []

  get kinds(): PromptKind[] {
    return this.asked.map(({ kind }) => kind)
  }

  async request<Kind extends PromptKind>(kind: Kind, payload: PromptPayload<Kind>): Promise<PromptResponse<Kind>> {
    // Recorded before the answer is looked up, so a question that nobody expected also appears in
    // `asked`.
    this.asked.push({ kind, payload })
    const answer: Answers[Kind] = this.answers[kind]
    if (!answer) throw new Error(`Nobody expected the question ${kind}`)
    return answer(payload)
  }
}

/** For services that need no core. Closed after the test. */
export async function openPorts(options?: Partial<AppOpenOptions>) {
  const profile = await openProfile(undefined, options)
  onTestFinished(() => profile.app.close())
  const prompts = new ScriptedPrompts()
  const deps = {
    ...profileDeps(() => profile.app),
    linkedConnect: async () => null,
    knownToSsh: async () => [],
    prompts,
  }
  return { ...profile, prompts, deps }
}

/** The session services with their own core and profile. Closed after the test. */
export async function startSessions(options?: SessionManagerOptions, profileOptions?: Partial<AppOpenOptions>) {
  const [profile, core] = await Promise.all([openPorts(profileOptions), startCore()])
  const deps = { ...profile.deps, core }
  const sessions = new SessionManager(deps, options)
  const states: SessionEvent[] = []
  sessions.onState((event) => states.push(event))
  // Vitest runs these hooks in reverse order, so the sessions and the core end before `openPorts`
  // closes the profile. Within the hook the core goes last, because the sessions reach it through
  // `deps`.
  onTestFinished(async () => {
    await sessions.closeAll()
    await sessions.dispose()
    core.close()
  })

  /** Saves a host that logs in with the server's key; with `keyId: null` it asks for the password. */
  const addHost = async (
    server: SshServer,
    config: ConfigOverrides = {},
    vault: Pick<Vault, 'id'> = profile.personal,
  ) => {
    const { key, host } = hostRecords(server, vault, config)
    await profile.save(key, host)
    return host
  }

  /** Opens a session, and collects its output. */
  const openTerminal = async (target: SessionTarget, protocol?: SessionProtocol) => {
    const id = sessions.start(openRequest(target, protocol))
    const session = sessions.session(id)
    const terminal = {
      id,
      session,
      text: '',
      type: async (text: string) => sessions.write([id], text),
      // Searches all output since the start, so text that is already there counts, and returns the
      // whole output and not just the match. `match` reads a string as a regular expression, so
      // special characters need escaping.
      until: (pattern: RegExp | string) => eventually(() => terminal.text.match(pattern) && terminal.text),
    }
    // Attached before the wait for the connection, so that output which arrives in the meantime is
    // kept.
    session.hooks.output.on((bytes) => (terminal.text += Buffer.from(bytes).toString()))
    await sessions.whenConnected(id)
    return terminal
  }
  return { ...profile, core, deps, sessions, states, addHost, openTerminal }
}
export type TestSessions = Awaited<ReturnType<typeof startSessions>>

export function hostRecords(
  server: SshServer,
  vault: Pick<Vault, 'id'>,
  config: ConfigOverrides = {},
): { key: SshKey; host: Host } {
  const { host: address, port: sshPort, username, privateKey, publicKey } = server
  const key = keyIn(vault, { privateKey, publicKey })
  // `config` is spread last, so `keyId: null` takes the place of the key's id. The key record is
  // returned all the same.
  const host = hostIn(vault, {
    label: `host ${sshPort}`,
    address,
    config: { sshPort, username, keyId: key.id, ...config },
  })
  return { key, host }
}

export function openRequest(target: SessionTarget, protocol?: SessionProtocol): SessionOpenRequest {
  return { target, protocol: protocol ?? ('local' in target ? 'local' : 'ssh'), cols: 80, rows: 24, paneId: 'pane' }
}

/**
 * Waits for a truthy value, with enough time for a busy machine. Also for benchmarks, where vitest's own functions do
 * not work.
 */
export async function eventually<Value>(look: () => Value | Promise<Value>) {
  // The first look comes at once, and the delay of 10 ms follows only a look without result. An
  // error thrown by `look` ends the wait immediately.
  for (const end = performance.now() + 60_000; performance.now() < end; await delay(10)) {
    const value = await look()
    if (value) return value as Exclude<Value, false | '' | 0 | null | undefined>
  }
  // A function as a string is its source text, so the message shows which condition was not met.
  throw new Error(`It never came: ${String(look)}`)
}
