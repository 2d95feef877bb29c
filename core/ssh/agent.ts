import { connect } from 'node:net'
import { homedir } from 'node:os'
import { Duplex } from 'node:stream'
import { setImmediate as nextTurn } from 'node:timers/promises'
import { agentCandidates } from '#core-model/keys/agents'
import { TaskQueue } from '#core-model/task-queue'
import { RpcError } from '#rpc/errors'
import type { PrivateKey } from '../keys/private-key.ts'
import type { Identity } from './ssh2.ts'
import { SshReader, sshString, uint32 } from './wire.ts'

const FAILURE = 5
const SUCCESS = 6
const LIST_KEYS = 11
const KEYS = 12
const SIGN = 13
const SIGNATURE = 14
const ADD_KEY = 25
const CONSTRAINT = 255
/** The flags of a signature request that choose the hash for RSA keys. */
const RSA_FLAGS: Record<string, number> = { 'rsa-sha2-256': 2, 'rsa-sha2-512': 4 }
const LARGEST_MESSAGE = 256 * 1024

/** The socket or named pipe of this system's agent, if it has one. */
export function systemAgentPath(): string | undefined {
  const { platform, env } = process
  return agentCandidates('system', { platform, home: homedir(), sshAuthSock: env['SSH_AUTH_SOCK'] })[0]
}

/** The keys of the agent at this socket or named pipe. */
export async function agentIdentities(path: string, keyRef: string, signal?: AbortSignal): Promise<Identity[]> {
  const reader = new SshReader(await askAgent(path, Buffer.of(LIST_KEYS), KEYS, signal))
  return Array.from({ length: reader.uint32() }, () => {
    const blob = reader.string()
    return {
      blob,
      comment: reader.text(),
      keyRef,
      async sign(data, algorithm) {
        const flags = uint32(RSA_FLAGS[algorithm] ?? 0)
        const question = Buffer.concat([Buffer.of(SIGN), sshString(blob), sshString(data), flags])
        return new SshReader(await askAgent(path, question, SIGNATURE, signal)).string()
      },
    }
  })
}

/** Adds a key that is on a security key. `provider` is the library that accesses the device. */
export async function addToAgent(path: string, { fields, comment }: PrivateKey, provider: string): Promise<void> {
  const constraint = [Buffer.of(CONSTRAINT), sshString('sk-provider@openssh.com'), sshString(provider)]
  await askAgent(path, Buffer.concat([Buffer.of(ADD_KEY), fields, sshString(comment), ...constraint]), SUCCESS)
}

/** Returns the answer without its type. */
function askAgent(path: string, question: Buffer, answerType: number, signal?: AbortSignal): Promise<Buffer> {
  return new Promise((resolve, reject) => {
    const socket = connect({ path, signal })
    const fail = (message: string): void => {
      socket.destroy()
      reject(new RpcError('NOT_FOUND', message))
    }
    const read = messageReader((message) => {
      socket.destroy()
      if (message[0] === answerType) resolve(message.subarray(1))
      else reject(new Error('The SSH agent refused'))
    })
    socket.on('error', () => fail('No SSH agent answers'))
    socket.on('close', () => fail('The SSH agent gave no answer'))
    socket.on('data', (chunk: Buffer) => read(chunk) || fail('The SSH agent answers in another language'))
    socket.write(sshString(question))
  })
}

/**
 * One request in each turn of the event loop, however many hosts ask: a signature takes milliseconds, and all sessions
 * share the thread.
 */
const turns = new TaskQueue()

/** An agent that serves exactly these keys, to a server that asks over a forwarded connection. */
export function forwardedAgent(load: () => Promise<readonly Identity[]>): Duplex {
  const answer = async (message: Buffer): Promise<Buffer> => {
    const identities = await load()
    if (message[0] === LIST_KEYS) {
      const keys = identities.flatMap(({ blob, comment }) => [sshString(blob), sshString(comment)])
      return Buffer.concat([Buffer.of(KEYS), uint32(identities.length), ...keys])
    }
    if (message[0] !== SIGN) return Buffer.of(FAILURE)
    const reader = new SshReader(message.subarray(1))
    const [blob, data, flags] = [reader.string(), reader.string(), reader.uint32()]
    const identity = identities.find((candidate) => candidate.blob.equals(blob))
    if (!identity) return Buffer.of(FAILURE)
    const algorithm = Object.keys(RSA_FLAGS).find((name) => flags & RSA_FLAGS[name]!) ?? 'ssh-rsa'
    return Buffer.concat([Buffer.of(SIGNATURE), sshString(await identity.sign(data, algorithm))])
  }
  const messages: Buffer[] = []
  const read = messageReader((message) => messages.push(message))
  // A request is read only once the earlier answers have been taken.
  const stream = Duplex.from(async function* (chunks: AsyncIterable<Buffer>) {
    for await (const chunk of chunks) {
      if (!read(chunk)) return
      for (const message of messages.splice(0)) {
        await turns.run(() => nextTurn())
        yield sshString(await answer(message).catch(() => Buffer.of(FAILURE)))
      }
    }
  })
  return stream.on('error', () => {})
}

/** Returns a function that takes chunks, and returns false if a message is longer than allowed. */
function messageReader(onMessage: (message: Buffer) => void): (chunk: Buffer) => boolean {
  let bytes = Buffer.alloc(0)
  return (chunk) => {
    bytes = Buffer.concat([bytes, chunk])
    while (bytes.length >= 4) {
      const end = 4 + bytes.readUInt32BE()
      if (end > LARGEST_MESSAGE) return false
      if (bytes.length < end) break
      const message = bytes.subarray(4, end)
      bytes = bytes.subarray(end)
      onMessage(message)
    }
    return true
  }
}
