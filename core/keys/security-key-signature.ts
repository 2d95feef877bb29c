import { join } from 'node:path'
import { RpcError } from '#rpc/errors'
import { addToAgent, agentIdentities } from '../ssh/agent.ts'
import type { PrivateKey } from './private-key.ts'
import { inOwnFolder, runTool } from './security-key-tools.ts'

/** What signing needs from the person with the security key. */
export interface SecurityKeyCallbacks {
  readonly signal: AbortSignal
  /** Rejects if they cancel. */
  askPin(): Promise<string>
  untilTouched<Value>(work: Promise<Value>): Promise<Value>
}

/** Signs with a key on a security key, and asks for the PIN if the device requires it. */
export async function signOnSecurityKey(
  key: PrivateKey,
  data: Buffer,
  callbacks: SecurityKeyCallbacks,
): Promise<Buffer> {
  for (let pin: string | undefined; ; pin = await callbacks.askPin()) {
    try {
      return await signOnce(key, data, pin, callbacks)
    } catch (error) {
      const reason = error instanceof RpcError && error.details?.['securityKey']
      if (reason !== 'pinRequired' && reason !== 'pinInvalid') throw error
    }
  }
}

/** Starts an ssh-agent for this one signature: no other OpenSSH program signs arbitrary data. */
function signOnce(
  key: PrivateKey,
  data: Buffer,
  pin: string | undefined,
  callbacks: SecurityKeyCallbacks,
): Promise<Buffer> {
  return inOwnFolder(async (folder) => {
    const done = new AbortController()
    const signal = AbortSignal.any([callbacks.signal, done.signal])
    const socket = join(folder, 'agent')
    const provider = process.env['SSH_SK_PROVIDER']
    const args = ['-d', '-a', socket, ...(provider ? ['-P', provider] : [])]
    const ready = Promise.withResolvers<void>()
    const agent = runTool('ssh-agent', args, { folder, pin, signal, onOutput: ready.resolve })
    agent.catch(ready.reject)
    try {
      await ready.promise
      await addToAgent(socket, key, provider ?? 'internal')
      const [identity] = await agentIdentities(socket, '')
      return await callbacks.untilTouched(identity!.sign(data, ''))
    } catch (error) {
      callbacks.signal.throwIfAborted()
      // The agent only reports that it failed. Its log has the reason, and is complete once it has ended.
      done.abort()
      await agent
      throw error
    } finally {
      done.abort()
      // The agent removes its socket on exit, so the folder must still exist.
      await Promise.allSettled([agent])
    }
  })
}
