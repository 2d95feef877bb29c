import { VelmarchError } from '#core-model/errors'
import { installKeyOverSftp, type KeyInstallation, plainPublicKeyLine } from '../authorized-keys.ts'
import type { ConnectionPool, PoolConnection } from '../connect/pool.ts'
import type { SessionDeps } from '../connect/ports.ts'
import { sendWake } from '../connect/wake.ts'

/** On a connection that is open to the host, or on one that is opened for the work and ends with it. */
export async function withHostConnection<Value>(
  pool: ConnectionPool,
  hostId: string,
  work: (connection: PoolConnection) => Promise<Value>,
  signal?: AbortSignal,
): Promise<Value> {
  const connection = await pool.open({ hostId }, { shared: true, signal })
  try {
    return await work(connection)
  } finally {
    await pool.release(connection.connId)
  }
}

/** The host accepts the key from then on, and logs in with it. */
export async function exportKeyToHost(
  { core, entities, writer, clock }: SessionDeps,
  pool: ConnectionPool,
  hostId: string,
  keyId: string,
): Promise<{ added: boolean }> {
  const key = await entities.get(keyId)
  if (key?.type !== 'key') throw new VelmarchError('NOT_FOUND', `Key ${keyId} not found`)
  const { publicKey } = key
  const result = await withHostConnection(pool, hostId, ({ connId }) =>
    core.request('keys.exportToHost', { connId, publicKey }),
  )
  const host = await entities.get(hostId)
  if (host?.type !== 'host') return result
  const { config } = host
  const identity = config.identityId ? await entities.get(config.identityId) : undefined
  // The person's own change, also to a shared host.
  const own = { approve: true }
  if (identity?.type === 'identity' && identity.vaultId === host.vaultId) {
    if (identity.keyId !== keyId) await writer.save({ ...identity, keyId, updatedAt: clock() }, own)
  } else if (config.keyId !== keyId) {
    await writer.save({ ...host, config: { ...config, keyId }, updatedAt: clock() }, own)
  }
  return result
}

/** The host accepts the key from then on. How it is logged in to stays as it is saved. */
export async function installKeyOnHost(
  { core }: SessionDeps,
  pool: ConnectionPool,
  hostId: string,
  publicKey: string,
): Promise<KeyInstallation> {
  const line = plainPublicKeyLine(publicKey)
  return withHostConnection(pool, hostId, async ({ connId }) => {
    const { sftpId, home } = await core.request('sftp.open', { connId })
    try {
      return await installKeyOverSftp(core, sftpId, home, line)
    } finally {
      // It fails only when the channel has ended already.
      await core.request('sftp.close', { sftpId }).catch(() => {})
    }
  })
}

export async function wake({ core }: SessionDeps, pool: ConnectionPool, hostId: string): Promise<void> {
  const { host, ctx, label } = await pool.resolve({ hostId })
  // Where the packet goes is part of a shared host.
  if (host) await pool.teamHosts.check([{ host, resolved: ctx.resolved }], { interactive: true })
  await sendWake(core, ctx.resolved, label)
}
