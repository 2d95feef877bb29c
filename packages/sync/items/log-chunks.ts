import type { SyncReport } from '#core-model/account/sync-records'
import { fromB64U, toB64U } from '#core-model/bytes'
import { internalError } from '#core-model/errors'
import { DAY_MS } from '#core-model/expiry'
import { createLogger } from '#core-model/logger'
import type { Vault } from '#core-model/records/entities'
import { LOG_MAX_BYTES, logUploadedMetaKey } from '#core-model/terminal/session-log'
import { isEditable } from '#core-model/records/rights'
import { openBytes, sealBytes } from '#crypto/envelope'
import { isPersonalKind } from '#services/vaults/vault-rules'
import type { Store } from '#store/store'
import type { ApiClient } from '../client/api-client.ts'
import { NETWORK, toVelmarchError } from '../client/errors.ts'
import type { EngineContext } from './context.ts'
import { LOGS_WITHHELD } from './batch.ts'
import { addError } from './report.ts'

const logger = createLogger('core-sync')

/** These errors concern the account, not a single log. */
const ENDS_THE_RUN: ReadonlySet<string> = new Set(['PASSWORD_CHANGED', 'DEVICE_REVOKED', 'ACCOUNT_DELETED'])

/** More than any log that the application records, whose last chunk may exceed the limit. */
const DOWNLOAD_MAX_BYTES = 2 * LOG_MAX_BYTES
/** Each reconnect begins a new chunk, so a host that is lost every few minutes for weeks leaves thousands. */
const DOWNLOAD_MAX_CHUNKS = 50_000

type LogApi = Pick<ApiClient, 'logs.chunks.put' | 'logs.chunks.get'>

/** Uploads and downloads the content of session logs, which is stored separately from their records. */
export class LogChunks {
  readonly #context: EngineContext
  readonly #api: LogApi
  /** For each log whose chunks are all uploaded, the time of its record. A run without changes then skips it. */
  readonly #uploaded = new Map<string, number>()

  constructor(context: EngineContext, api: LogApi) {
    this.#context = context
    this.#api = api
  }

  async uploadAll(report: SyncReport): Promise<void> {
    const { store, syncLogs, openVaults } = this.#context
    if (!syncLogs()) return
    for (const vault of await openVaults()) {
      if (!vault.loggingEnabled || !isEditable(vault)) continue
      const keptFrom = this.#keptFrom(vault)
      for (const { id, endedAt, updatedAt, revision } of await store.listItems({
        type: 'session_log',
        vaultId: vault.id,
      })) {
        if (endedAt < keptFrom || revision === 0 || this.#uploaded.get(id) === updatedAt) continue
        try {
          await this.#upload(id, vault.id)
          this.#uploaded.set(id, updatedAt)
        } catch (error) {
          const failure = toVelmarchError(error)
          const { code } = failure
          if (ENDS_THE_RUN.has(code)) throw failure
          addError(report, 'LOG_UPLOAD_FAILED')
          logger.warn('log chunk upload failed', { logId: id, code })
          // A log that the server refuses must not block the others.
          if (code === NETWORK) return
        }
      }
    }
  }

  async #upload(logId: string, vaultId: string): Promise<void> {
    const { store, session, crypto, write } = this.#context
    const key = await session.latest(vaultId)
    if (!key) throw internalError('NO_VAULT_KEY', `No key for vault ${vaultId}`)
    const originalId = store.localIds.original(vaultId, logId)
    const savedAt = (await store.getItem(logId))?.updatedAt
    const uploaded = await uploadedChunks(store, logId)
    const missing = (await store.logChunks.list(logId)).filter((index) => !uploaded.includes(index))
    for (const index of missing) {
      const bytes = await store.logChunks.get(logId, index)
      const sealed = sealBytes(crypto, key.key, key.keyVersion, { logId: originalId, vaultId, index }, bytes)
      const body = { keyVersion: key.keyVersion, data: toB64U(sealed) }
      await this.#api['logs.chunks.put']({ params: { id: vaultId, logId: originalId, idx: index }, body })
      uploaded.push(index)
      // If the log was saved again meanwhile, its chunks may have changed under the same numbers. The next run then
      // uploads all of them.
      const isSame = await write(async (inner) => {
        if ((await inner.getItem(logId))?.updatedAt !== savedAt) return false
        await setUploaded(inner, logId, uploaded)
        return true
      })
      if (!isSame) break
    }
  }

  /**
   * Returns the number of chunks that were missing on this device. `count` and the chunks may come from another member
   * of a team, so neither may use up the memory.
   */
  async download(logId: string, vaultId: string, count: number): Promise<number> {
    if (count > DOWNLOAD_MAX_CHUNKS) throw tooLong()
    const { store, session, crypto, write } = this.#context
    const ring = await session.ring(vaultId)
    const originalId = store.localIds.original(vaultId, logId)
    const stored = new Set(await store.logChunks.list(logId))
    let [added, length] = [0, 0]
    for (let index = 0; index < count; index++) {
      if (stored.has(index)) continue
      const { data } = await this.#api['logs.chunks.get']({ params: { id: vaultId, logId: originalId, idx: index } })
      const bytes = openBytes(crypto, ring, { logId: originalId, vaultId, index }, fromB64U(data))
      length += bytes.length
      if (length > DOWNLOAD_MAX_BYTES) {
        await write((inner) => dropLogChunks(inner, logId))
        throw tooLong()
      }
      await write((inner) => inner.logChunks.put(logId, index, bytes))
      added++
    }
    await write(async (inner) => setUploaded(inner, logId, await inner.logChunks.list(logId)))
    return added
  }

  /** The earliest end time of logs that the vault's team still keeps. */
  #keptFrom({ teamId }: Vault): number {
    const policy = teamId === null ? [] : this.#context.teamPolicy(teamId)
    const days = policy.find(({ key }) => key === 'retention.sessionLogsMaxDays')?.value
    return typeof days === 'number' ? this.#context.clock() - days * DAY_MS : -Infinity
  }
}

const tooLong = () => internalError('SYNC_ERROR', 'The session log is too long')

/** After the person has allowed logs to be synced, queues those that were held back in their own vaults. */
export async function requeueWithheldLogs({ store, syncLogs, syncedVaults, write }: EngineContext): Promise<void> {
  if (!syncLogs() || (await store.meta.get(LOGS_WITHHELD)) !== true) return
  const vaults = [...(await syncedVaults()).values()]
  await write(async (inner) => {
    await queueWithheldLogs(inner, vaults.filter(isPersonalKind))
    await inner.meta.set(LOGS_WITHHELD, false)
  })
}

export async function queueWithheldLogs(store: Store, vaults: readonly Vault[]): Promise<void> {
  const writable = new Set(vaults.filter(isEditable).map(({ id }) => id))
  const logs = await store.listItems({ type: 'session_log' })
  const withheld = logs.filter(({ localOnly, vaultId }) => localOnly && writable.has(vaultId))
  await store.putItems(withheld.map((entity) => ({ entity, options: { localOnly: false } })))
}

/** Deletes the content of a log. */
export async function dropLogChunks(store: Store, logId: string): Promise<void> {
  if ((await store.logChunks.list(logId)).length === 0) return
  await store.logChunks.deleteLog(logId)
  await setUploaded(store, logId, null)
}

function setUploaded(store: Store, logId: string, indexes: readonly number[] | null): Promise<void> {
  return store.meta.set(logUploadedMetaKey(logId), indexes && indexes.toSorted((a, b) => a - b))
}

async function uploadedChunks(store: Store, logId: string): Promise<number[]> {
  const indexes = await store.meta.get(logUploadedMetaKey(logId))
  return Array.isArray(indexes) ? indexes.map(Number) : []
}
