import type { Host } from '#core-model/hosts/hosts'
import { addressOf, isPublic } from '#core-model/hosts/machine'
import { routeOf } from '#core-model/hosts/route'
import type { ImportDraft } from '#core-model/records/import-records'
import { findIn } from '#core-model/records/vault-records'
import { groupInSlices } from '#store/time-slice'
import type { EntityService } from '../context.ts'
import type { ResolveSnapshot } from '../hosts/hosts.ts'

type DraftHost = ImportDraft['hosts'][number]

/** Finds the saved hosts that a list names as jump hosts, by their name or address. */
export class SavedJumpHosts {
  readonly #snapshot: ResolveSnapshot
  readonly #byLabel: ReadonlyMap<string, Host[]>
  readonly #byAddress: ReadonlyMap<string, Host[]>

  private constructor(snapshot: ResolveSnapshot, byLabel: Map<string, Host[]>, byAddress: Map<string, Host[]>) {
    this.#snapshot = snapshot
    this.#byLabel = byLabel
    this.#byAddress = byAddress
  }

  static async of(entities: EntityService, snapshot: ResolveSnapshot): Promise<SavedJumpHosts> {
    // Those of the person's ssh_config file exist only on this computer.
    const hosts = (await entities.listAll('host')).filter(({ localOnly }) => !localOnly)
    return new SavedJumpHosts(
      snapshot,
      await groupInSlices(hosts, ({ label }) => label),
      await groupInSlices(hosts, addressOf),
    )
  }

  /**
   * The one that the host has already, else the one that lies nearest to it, in the same group or above. None in doubt: that
   * of another customer would get its login.
   */
  find(named: DraftHost, host: Host): Host | undefined {
    const snapshot = this.#snapshot
    const meant = this.#allOf(named).filter(({ id, vaultId }) => vaultId === host.vaultId && id !== host.id)
    const hop = routeOf(host, snapshot.resolve(host), snapshot.hosts).hops.find((one) =>
      meant.some(({ id }) => id === one?.id),
    )
    if (hop) return hop
    const passed = new Set<string | null>()
    for (let at = host.parentGroupId; !passed.has(at);) {
      const [found, ...others] = meant.filter(({ parentGroupId }) => parentGroupId === at)
      if (found) return others.length === 0 ? found : undefined
      passed.add(at)
      at = findIn(host.vaultId, snapshot.groups, at)?.parentGroupId ?? null
    }
    return meant.length === 1 && isPublic(meant[0]!) ? meant[0] : undefined
  }

  hasName(name: string): boolean {
    return this.#byLabel.has(name)
  }

  #allOf({ label, address, config }: DraftHost): Host[] {
    const isMeant = (host: Host) => {
      const { effectiveUsername, sshPort } = this.#snapshot.resolve(host)
      const isUser = !config.username || config.username === effectiveUsername.value
      return isUser && (host.label === label || sshPort.value === (config.sshPort ?? 22))
    }
    const found = new Set([...(this.#byLabel.get(label) ?? []), ...(this.#byAddress.get(addressOf({ address })) ?? [])])
    return [...found].filter(isMeant)
  }
}
