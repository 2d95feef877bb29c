import { installKeyOverSftp, type KeyInstallation, plainPublicKeyLine } from '../authorized-keys.ts'
import type { ConnectionPool, OpenOptions, PoolConnection } from '../connect/pool.ts'
import type { SessionDeps } from '../connect/ports.ts'
import { sendWake } from '../connect/wake.ts'

/** Uses an open connection to the host, or opens one that is closed after the work. */
export async function withHostConnection<Value>(
  pool: ConnectionPool,
  hostId: string,
  work: (connection: PoolConnection) => Promise<Value>,
  options: Pick<OpenOptions, 'jobId' | 'signal'> = {},
): Promise<Value> {
  const workOn = (connection: PoolConnection) => work(connection).finally(() => pool.release(connection.connId))
  return pool.withRoom(await pool.open({ hostId }, { ...options, shared: true }), workOn, options)
}

/** Installs the key on the host. The saved login is not changed. */
export async function installKeyOnHost(
  { core }: SessionDeps,
  pool: ConnectionPool,
  hostId: string,
  publicKey: string,
  jobId?: string,
): Promise<KeyInstallation> {
  const line = plainPublicKeyLine(publicKey)
  const install = async ({ connId }: PoolConnection) => {
    const { sftpId, home } = await core.request('sftp.open', { connId })
    try {
      return await installKeyOverSftp(core, sftpId, home, line)
    } finally {
      // Rejects only if the channel has already ended.
      await core.request('sftp.close', { sftpId }).catch(() => {})
    }
  }
  return withHostConnection(pool, hostId, install, { jobId })
}

export async function wake({ core }: SessionDeps, pool: ConnectionPool, hostId: string): Promise<void> {
  const { host, ctx, label } = await pool.resolve({ hostId })
  // Asks about other members' changes of a shared host, which may affect where the packet is sent.
  if (host) await pool.teamHosts.check([{ host, resolved: ctx.resolved }], { interactive: true })
  await sendWake(core, ctx.resolved, label)
}
