import type { Duplex } from 'node:stream'
import { RpcError, toRpcError } from '#rpc/errors'
import type { JsonRpcPeer } from '#rpc/peer'
import type { ConnectSpec, HopSpec, KeyMaterial } from '#rpc/types'
import { knockAt } from '../sockets/knock.ts'
import { TimeLimit } from '../time-limit.ts'
import { agentIdentities, forwardedAgent, systemAgentPath } from './agent.ts'
import { Conversation } from './conversation.ts'
import { type Hop, openHop } from './hop.ts'
import { type KeyCallbacks, identitiesOf, publicHalfOf } from './identities.ts'
import type { KeySources } from './login.ts'
import { routeTo } from './route.ts'
import { type Identity, socketOf } from './ssh2.ts'

const DEFAULT_TIMEOUT_MS = 30_000
/** The reference of every key in the system's agent. */
const SYSTEM_AGENT = 'system-agent'

/** Opens the hops, each through the one before it. If one fails, all are closed again. */
export async function connect(
  app: JsonRpcPeer,
  connId: string,
  spec: ConnectSpec,
  signal: AbortSignal,
): Promise<Hop[]> {
  const { keepalive, clientVersion, verbose: isVerbose } = spec
  const hops: Hop[] = []
  let limit: TimeLimit | undefined
  let sock: Duplex | undefined
  app.notify('conn.state', { connId, state: 'connecting' })
  try {
    for (const [index, hop] of spec.hops.entries()) {
      app.notify('conn.state', { connId, state: 'hop', hop: index, label: hop.label })
      const { via, reach, isUncertain } = routeTo(spec, hop, hops.at(-1)?.client)
      // For reaching this hop and its host key. The login that follows may wait for a person's phone.
      limit = new TimeLimit(spec.connectTimeoutMs ?? DEFAULT_TIMEOUT_MS, 'CONNECT_TIMEOUT')
      const stop = AbortSignal.any([signal, limit.signal])
      const conversation = new Conversation(app, { connId, hop: index, spec: hop, via, isVerbose }, limit, stop)
      const { endpoint, knock } = hop
      if (knock) await knockAt(endpoint.host, knock, { reach, isDirect: via === 'direct' }, stop)
      conversation.progress(via === 'direct' ? 'resolve' : 'dial')
      sock = await reach(endpoint, stop, () => conversation.progress('dial'))
      const onReached = (): void => conversation.progress('transport')
      if (!isUncertain) onReached()
      const isLast = index === spec.hops.length - 1
      const serveAgent = isLast ? agentForwarding(spec, conversation) : undefined
      hops.push(
        await openHop({
          spec: hop,
          sock,
          keys: keySources(hop, conversation),
          keepalive,
          clientVersion,
          serveAgent,
          callbacks: conversation,
          onAnswer: isUncertain ? onReached : undefined,
          signal: stop,
        }),
      )
    }
    return hops
  } catch (error) {
    sock?.destroy()
    for (const { client } of hops.toReversed()) socketOf(client).destroy()
    signal.throwIfAborted()
    throw atHop(toRpcError(error), hops.length, spec.hops[hops.length]!.label)
  } finally {
    limit?.end()
  }
}

function atHop(error: RpcError, hop: number, label: string): RpcError {
  if (hop === 0) return new RpcError(error.kind, error.message, { ...error.details, hop }, error.rpcCode)
  return new RpcError('HOP_FAILED', `${label}: ${error.message}`, { hop, cause: error.toData() })
}

/**
 * Which keys a hop is offered, in this order. As with `ssh`, those that are meant for it come first if the agent holds
 * them. Unlike with `ssh`, the agent's other keys come last: they could use up the attempts that a server allows.
 */
function keySources({ auth }: HopSpec, callbacks: KeyCallbacks): KeySources {
  const { keys = [], useSystemAgent, identitiesOnly } = auth
  const agentPath = useSystemAgent ? (auth.agentPath ?? systemAgentPath()) : undefined
  let listed: Promise<Identity[]> | undefined
  // A locked password manager asks the person each time.
  const agentKeys = async () =>
    (listed ??= agentPath ? agentIdentities(agentPath, SYSTEM_AGENT, callbacks.signal) : Promise.resolve([]))
  const load = (material: KeyMaterial) => identitiesOf(material, callbacks, agentKeys)
  const own = keys.filter(({ isUsual }) => !isUsual)
  const usual = keys.filter(({ isUsual }) => isUsual)
  const ownInAgent = async (): Promise<Identity[]> => {
    const held = await agentKeys()
    const named = held.flatMap(({ blob }) => own.find((material) => publicHalfOf(material)?.equals(blob)) ?? [])
    return (await Promise.all(named.map(load))).flat()
  }
  return {
    own: [...(own.length > 1 ? [ownInAgent] : []), ...own.map((material) => () => load(material))],
    usual: [...usual.map((material) => () => load(material)), ...(identitiesOnly ? [] : [agentKeys])],
  }
}

/** The agent that the destination may use: it has the key that logged in, and those that the request adds. */
function agentForwarding(
  { agentForward, hops }: ConnectSpec,
  callbacks: KeyCallbacks,
): ((loginKey: Identity | undefined) => Duplex) | undefined {
  if (!agentForward || agentForward.mode === 'off') return undefined
  const extraKeys = agentForward.mode === 'all-keys' ? (agentForward.extraKeys ?? []) : []
  const kept = new Set(hops.at(-1)!.auth.keys?.flatMap(({ keyRef, noForward }) => (noForward ? [keyRef] : [])))
  const loadExtra = async (): Promise<Identity[]> => {
    const allowed = extraKeys.filter(({ noForward }) => !noForward)
    const loaded = await Promise.allSettled(allowed.map((material) => identitiesOf(material, callbacks)))
    return loaded.flatMap((result) => (result.status === 'fulfilled' ? result.value : []))
  }
  let extra: Promise<Identity[]> | undefined
  return (loginKey) =>
    forwardedAgent(async () => {
      const own = loginKey && !kept.has(loginKey.keyRef) ? [loginKey] : []
      const others = await (extra ??= loadExtra())
      return [...own, ...others.filter(({ blob }) => !own.some((one) => one.blob.equals(blob)))]
    })
}
