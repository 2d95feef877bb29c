import { resolveCoreBinary } from '../../app/main/sidecar/binary.ts'
import { spawnStdioTransport } from '../../app/main/sidecar/transport.ts'
import { CoreClient } from '#rpc/client'
import type { Params, Result } from '#rpc/methods'
import type { StreamState } from '#rpc/stream'
import type { FsTarget, HopSpec } from '#rpc/types'
import type { Login } from '../servers/sshd.ts'

export const CORE_BINARY = resolveCoreBinary({
  env: {},
  isPackaged: false,
  appRoot: `${import.meta.dirname}/../..`,
  platform: process.platform,
  arch: process.arch,
})

/** Starts a separate core. Close it when done. */
export async function startCore(env: Record<string, string> = {}): Promise<CoreClient> {
  const onStderr = (line: string): void => {
    console.error(line)
    // The core survives an internal error, so a test would not notice it.
    if (line.includes(' ERROR ')) throw new Error(line)
  }
  const transport = spawnStdioTransport(CORE_BINARY, [], {
    env: { ...process.env, VELMARCH_NODE: process.execPath, ...env },
    onStderr,
  })
  const client = new CoreClient(transport)
  await client.hello()
  return client
}

/** Reads a terminal: `until` waits for a text, and returns all output so far. */
export function readStream(stream: StreamState): {
  text: string
  until: (pattern: RegExp | string) => Promise<string>
} {
  const waiting = new Set<() => void>()
  const reader = {
    text: '',
    until(pattern: RegExp | string): Promise<string> {
      const isThere = (): boolean =>
        typeof pattern === 'string' ? reader.text.includes(pattern) : pattern.test(reader.text)
      return new Promise((resolve, reject) => {
        const check = (): void => {
          if (!isThere()) return
          waiting.delete(check)
          resolve(reader.text)
        }
        waiting.add(check)
        check()
        void stream.exited.then((info) => {
          if (waiting.delete(check)) reject(new Error(`${JSON.stringify(info)} before ${pattern}: ${reader.text}`))
        })
      })
    },
  }
  stream.onData((bytes) => {
    reader.text += Buffer.from(bytes).toString()
    for (const check of waiting) check()
  })
  return reader
}

/** A hop for "conn.open" that logs in with the server's key. */
export function hopTo({ host, port, username, privateKey }: Login): HopSpec {
  const keys = [{ keyRef: 'test key', privateKey }]
  return { label: 'test', endpoint: { host, port }, auth: { username, allowPrompt: false, keys } }
}

/** Logs in and accepts any host key. */
export async function connectTo(core: CoreClient, server: Login): Promise<string> {
  core.setReverseHandler('hostkey.verify', () => ({ accept: true }))
  return (await core.methods['conn.open']({ hops: [hopTo(server)] })).connId
}

/** The server's files over a separate connection. */
export async function filesOf(core: CoreClient, server: Login): Promise<Extract<FsTarget, { kind: 'sftp' }>> {
  const { sftpId } = await core.methods['sftp.open']({ connId: await connectTo(core, server) })
  return { kind: 'sftp', sftpId }
}

/** Starts a transfer. `done` resolves to its result, even if that arrives before the answer. */
export async function startTransfer(
  core: CoreClient,
  request: Params<'xfer.start'>,
): Promise<Result<'xfer.start'> & { done: Promise<Params<'xfer.done'>> }> {
  const starting = core.methods['xfer.start'](request)
  const done = new Promise<Params<'xfer.done'>>((resolve) => {
    const stop = core.onNotification('xfer.done', (outcome) => {
      void starting.then(({ xferId }) => {
        if (outcome.xferId !== xferId) return
        stop()
        resolve(outcome)
      })
    })
    starting.catch(stop)
  })
  return { ...(await starting), done }
}
