import type { CryptoProvider } from '#crypto/provider'
import type { Store } from '#store/store'
import type { ApiClient } from '../client/api-client.ts'
import type { SessionKeys } from '../client/session-keys.ts'

/** What the trust in teams needs of the account and its sync engine. */
export interface TeamTrustPorts {
  store: Store
  crypto: CryptoProvider
  session: SessionKeys
  api: ApiClient
  clock(): number
  serverUrl?: string | undefined
  deviceId?: (() => Promise<string>) | undefined
  appVersion?: string | undefined
  deviceGate(): { appLock: boolean }
  /** Whether the connection for notifications of the server is open. */
  live(): boolean
}
