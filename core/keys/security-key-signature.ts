import { join } from 'node:path'
import { RpcError } from '#rpc/errors'
import { addToAgent, agentIdentities } from '../ssh/agent.ts'
import type { PrivateKey } from './private-key.ts'
import { inOwnFolder, runTool } from './security-key-tools.ts'

/** What signing needs of the person who holds the security key. */
export interface SecurityKeyTalk {
  readonly signal: AbortSignal
  /** Fails when they cancel. */
  askPin(): Promise<string>
  untilTouched<Value>(work: Promise<Value>): Promise<Value>
}

/** Gives the whole signature by a key that is on a security key, and asks for the PIN where the device wants it. */
export async function signOnSecurityKey(key: PrivateKey, data: Buffer, talk: SecurityKeyTalk): Promise<Buffer> {
  for (let pin: string | undefined; ; pin = await talk.askPin()) {
    try {
      return await signOnce(key, data, pin, talk)
    } catch (error) {
      const reason = error instanceof RpcError && error.details?.['securityKey']
      if (reason !== 'pinRequired' && reason !== 'pinInvalid') throw error
    }
  }
}

/** An agent of our own, for this one signature: no other program of OpenSSH gives one. */
function signOnce(key: PrivateKey, data: Buffer, pin: string | undefined, talk: SecurityKeyTalk): Promise<Buffer> {
  return inOwnFolder(async (folder) => {
    const done = new AbortController()
    const signal = AbortSignal.any([talk.signal, done.signal])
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
      return await talk.untilTouched(identity!.sign(data, ''))
    } catch (error) {
      talk.signal.throwIfAborted()
      // The agent says no more than that it failed. Why stands in its log, which comes with its end.
      done.abort()
      await agent
      throw error
    } finally {
      done.abort()
      // It removes its socket, in a folder that must still be there.
      await Promise.allSettled([agent])
    }
  })
}
