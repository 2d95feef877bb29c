/*
 * Collects multicast DNS records in three size-limited maps, for services, addresses and models,
 * and joins them only when asked. `add` stores what each record tells, `devices` groups the
 * services by host, and `questions` lists what is still unknown, so a caller alternates between
 * them as answers arrive. Names are compared in lower case but kept as they were written.
 */
import { isIPv4 } from 'node:net'
import type { Answer, Question } from 'dns-packet'
import { cutText } from '#core-model/text/cut-text'
import type { DiscoveryDevice } from '#rpc/types'

const [SSH, SFTP, WORKSTATION, DEVICE_INFO] = ['_ssh', '_sftp-ssh', '_workstation', '_device-info'].map(
  (name) => `${name}._tcp.local`,
) as [string, string, string, string]
/**
 * `devices` destructures its result in this order.
 */
const SERVICES = [SSH, SFTP, WORKSTATION]
/** Anybody on the network can send any number of announcements. */
const MOST_NAMES = 2000
const [MOST_ADDRESSES, LONGEST_TEXT, LONGEST_HOST] = [8, 80, 255]

interface Service {
  type: string
  /** The name that its owner chose. */
  label: string
  /**
   * Absent until an SRV record arrives. Until then the service is not reported, only asked about.
   */
  place?: { host: string; port: number }
}

/** Combines multicast DNS records into devices, in whatever order they arrive and however many packets they take. */
export class Announcements {
  /** By service name in lower case. */
  readonly #services = new Map<string, Service>()
  readonly #addresses = new Map<string, Set<string>>()
  readonly #models = new Map<string, string>()

  add(record: Answer): void {
    // A lifetime of zero means that the service is gone.
    if (!('ttl' in record) || record.ttl === 0) return
    const name = record.name.toLowerCase()
    if (record.type === 'PTR') this.#serviceOf(record.data)
    else if (record.type === 'SRV') {
      const service = this.#serviceOf(record.name)
      const { target: host, port } = record.data
      // A target of "." means that the service is not available there.
      if (service && host.length > 1 && host.length <= LONGEST_HOST) service.place = { host, port }
    } else if (record.type === 'A' || record.type === 'AAAA') {
      const known = this.#addresses.get(name) ?? new Set()
      // Keeps twice as many addresses as are reported, so that an IPv4 address that arrives after
      // eight IPv6 ones can still be moved to the front.
      if (known.size < 2 * MOST_ADDRESSES) keep(this.#addresses, name, known.add(record.data))
    } else if (record.type === 'TXT' && name.endsWith(DEVICE_INFO)) {
      // The data may be a single text or a list of them, and `flat` handles both.
      const model = [record.data]
        .flat()
        .map(String)
        .find((text) => text.startsWith('model='))
      if (model) keep(this.#models, name, cutText(model.slice('model='.length), LONGEST_TEXT))
    }
  }

  /** The devices that offer SSH or SFTP. */
  devices(): DiscoveryDevice[] {
    const placed = [...this.#services.values()].filter(({ place }) => place)
    return [...Map.groupBy(placed, ({ place }) => place!.host.toLowerCase())].flatMap(([key, services]) => {
      const [ssh, sftp, workstation] = SERVICES.map((wanted) => services.find(({ type }) => type === wanted))
      // A host that announces only a workstation is not a device to connect to.
      const first = ssh ?? sftp
      if (!first) return []
      // IPv4 comes first. The sort is stable, so within each family the order of arrival remains.
      const addresses = [...(this.#addresses.get(key) ?? [])].toSorted((a, b) => Number(isIPv4(b)) - Number(isIPv4(a)))
      const model = this.#models.get(`${first.label}.${DEVICE_INFO}`.toLowerCase())
      // The port uses `||`, so that an announced port of 0 also falls through to the next choice
      // and finally to 22.
      return {
        name: cutText(first.label, LONGEST_TEXT),
        host: first.place!.host,
        addresses: addresses.slice(0, MOST_ADDRESSES),
        port: ssh?.place!.port || sftp?.place!.port || 22,
        ssh: Boolean(ssh),
        sftp: Boolean(sftp),
        workstation: Boolean(workstation),
        ...(model && { model }),
      }
    })
  }

  /** Queries for the services, and for records that earlier answers left out. */
  questions(): Question[] {
    const missing = [...this.#services.values()].flatMap(({ type, label, place }): Question[] => {
      if (!place) return [{ type: 'SRV', name: `${label}.${type}` }]
      if (type === WORKSTATION) return []
      const info = `${label}.${DEVICE_INFO}`
      // One known address of either family is enough to stop asking for both.
      const addresses = this.#addresses.has(place.host.toLowerCase()) ? [] : (['A', 'AAAA'] as const)
      return [
        ...addresses.map((type) => ({ type, name: place.host })),
        ...(this.#models.has(info.toLowerCase()) ? [] : [{ type: 'TXT', name: info } as const]),
      ]
    })
    return [...SERVICES.map((name) => ({ type: 'PTR', name }) as const), ...missing]
  }

  #serviceOf(name: string): Service | undefined {
    const key = name.toLowerCase()
    const type = SERVICES.find((candidate) => key.endsWith(`.${candidate}`))
    // The label loses the type and the dot before it: "The NAS._ssh._tcp.local" gives "The NAS".
    if (type && !this.#services.has(key)) keep(this.#services, key, { type, label: name.slice(0, -type.length - 1) })
    return this.#services.get(key)
  }
}

function keep<Value>(map: Map<string, Value>, key: string, value: Value): void {
  // A full map takes no new names but still updates those that it has.
  if (map.size < MOST_NAMES || map.has(key)) map.set(key, value)
}
