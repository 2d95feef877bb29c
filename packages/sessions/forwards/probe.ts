import { once } from 'node:events'
import { type AddressInfo, connect, createServer } from 'node:net'
import type { FwdStatus, FwdTestResult } from '#contract/ipc/views/forwards'
import type { PortForwardRule } from '#core-model/records/forwards'
import type { CoreClient } from '#rpc/client'
import { loopbackFor } from './binds.ts'

const WAIT_MS = 1500
const HERE = '127.0.0.1'
/** SOCKS version 5, one method, no authentication; and the response that accepts it. */
const SOCKS_GREETING = Buffer.of(5, 1, 0)
const SOCKS_WELCOME = Buffer.of(5, 0)

/** Tests from this computer whether a forward carries a connection from end to end. */
export async function testForward(
  rule: PortForwardRule,
  { state, boundPort = rule.bindPort }: FwdStatus,
  core: CoreClient,
  connId: string | undefined,
): Promise<FwdTestResult> {
  if (state !== 'active' || connId === undefined) return { result: 'not-running' }
  const host = loopbackFor(rule.bindAddress)
  if (rule.kind === 'local') return probe(host, boundPort)
  if (rule.kind === 'dynamic') return probe(host, boundPort, { greeting: SOCKS_GREETING, answer: SOCKS_WELCOME })
  // A remote forward listens on the host, which is reached through a temporary local forward.
  const bindPort = await freePort()
  const { fwdId } = await core.request('fwd.start', {
    connId,
    rule: { type: 'local', bindAddress: HERE, bindPort, destHost: host, destPort: boundPort },
  })
  const verdict = await probe(HERE, bindPort)
  // Rejects only if the forward has already ended with its connection.
  await core.request('fwd.stop', { fwdId }).catch(() => {})
  return verdict
}

/** A free port on this computer. */
async function freePort(): Promise<number> {
  const server = createServer().listen(0, HERE)
  await once(server, 'listening')
  const { port } = server.address() as AddressInfo
  await once(server.close(), 'close')
  return port
}

/** Never rejects: the first event decides the result. */
function probe(host: string, port: number, socks?: { greeting: Buffer; answer: Buffer }): Promise<FwdTestResult> {
  const { promise, resolve } = Promise.withResolvers<FwdTestResult>()
  const began = performance.now()
  const ms = (): number => Math.round(performance.now() - began)
  const timer = setTimeout(() => resolve({ result: 'open', ms: ms() }), WAIT_MS)
  const socket = connect({ host, port }, () => socks && socket.write(socks.greeting))
  socket.once('data', (data: Buffer) => {
    const isWrong = socks && !data.subarray(0, socks.answer.length).equals(socks.answer)
    resolve(isWrong ? { result: 'socks-failed' } : { result: 'reached', ms: ms() })
  })
  socket.once('close', () => resolve({ result: 'closed' }))
  socket.on('error', ({ code, message }: NodeJS.ErrnoException) =>
    resolve(code === 'ECONNREFUSED' ? { result: 'refused' } : { result: 'failed', message }),
  )
  return promise.finally(() => {
    clearTimeout(timer)
    socket.destroy()
  })
}
