import type { ConnectionHistory } from '#core-model/records/history'
import type { KnownHost } from '#core-model/hosts/hosts'
import type { SessionLog } from '#core-model/terminal/session-log'
import type { VelmarchApp } from '#services/app'
import { makeLibrary } from '../../test/profile/library.ts'
import { base, identityIn, keyIn, packageIn, ruleFor, snippetIn } from '../../test/profile/records.ts'
import { recordingOf } from '../../test/window/recordings.ts'

const ROWS = 20_000
const HOUR_MS = 3_600_000

/** Adds as many records of every other list to a profile with 20,000 hosts. */
export async function fillLists({ store, vaults }: VelmarchApp): Promise<void> {
  const vault = await vaults.personal()
  const { hosts } = makeLibrary(ROWS, 500)
  const packages = Array.from({ length: 50 }, (_, at) => ({ ...packageIn(vault), name: `package ${at}` }))
  const now = Date.now()
  const records = hosts.flatMap((host, at) => {
    const [own, connectedAt] = [{ ...host, vaultId: vault.id }, now - at * HOUR_MS]
    const used = { hostId: host.id, protocol: 'ssh' } as const
    const knownHost: KnownHost = {
      ...base(vault),
      type: 'known_host',
      hostPattern: host.address,
      port: 22,
      keyType: 'ssh-ed25519',
      publicKey: `AAAA${at}`,
      fingerprintSha256: `SHA256:${String(at).padStart(43, 'f')}`,
      marker: 'none',
    }
    const history: ConnectionHistory = {
      ...base(vault),
      ...used,
      type: 'connection_history',
      label: host.label,
      connectedAt,
    }
    const log: SessionLog = {
      ...base(vault),
      ...used,
      type: 'session_log',
      hostLabel: host.label,
      startedAt: connectedAt,
      endedAt: connectedAt + 60_000,
      byteLength: 5000,
      chunkCount: 0,
      truncated: false,
      charset: 'UTF-8',
      cols: 80,
      rows: 24,
      bookmarked: at % 100 === 0,
      comment: '',
      authorUserId: null,
      deviceName: 'laptop',
    }
    return [
      knownHost,
      history,
      log,
      keyIn(vault, { label: `key ${host.label}`, fingerprintSha256: knownHost.fingerprintSha256 }),
      identityIn(vault, { label: `login ${host.label}` }),
      ruleFor(own, { label: `proxy ${host.label}`, bindPort: 1024 + at }),
      snippetIn(vault, {
        name: `Restart service ${at}`,
        script: `docker restart app-${at}\nsleep 2\njournalctl -u app-${at} -n 50 --no-pager\ncurl -fsS http://localhost:${at}/health`,
        packageId: packages[at % packages.length]!.id,
      }),
    ]
  })
  await store.putItems([...packages, ...records].map((entity) => ({ entity })))
  for (const [at, { id, label }] of hosts.entries())
    await store.recordings.put(
      recordingOf(label, { hostId: id, startedAt: now - (at * HOUR_MS) / 100, endedAt: now, chunkCount: 0 }),
    )
}
