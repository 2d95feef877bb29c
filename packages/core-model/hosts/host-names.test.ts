import { expect, test } from 'vitest'
import { groupIn, hostIn, identityIn, vaultWith } from '../../../test/profile/records.ts'
import type { ConfigOverrides } from './host-config.ts'
import { hostNames } from './host-names.ts'
import type { Group } from './hosts.ts'
import type { Vault } from '../records/entities.ts'

const [own, team] = [vaultWith('owner'), { ...vaultWith('edit'), name: 'Acme' }]
const deploy = identityIn(own, { username: 'deploy' })

/** Hosts called "web" at places such as "North/prod 10.0.0.2"; one that begins with "Acme:" is in the team's vault. */
function namesAt(places: readonly string[], configs: readonly ConfigOverrides[] = []): string[] {
  const groups = new Map<string, Group>()
  const groupAt = (vault: Vault, path: string): string | null => {
    if (path === '') return null
    const [name, ...above] = path.split('/').reverse()
    const parentGroupId = groupAt(vault, above.reverse().join('/'))
    const known = [...groups.values()].find((one) => one.name === name && one.parentGroupId === parentGroupId)
    const group = known?.vaultId === vault.id ? known : groupIn(vault, { name: name!, parentGroupId })
    groups.set(group.id, group)
    return group.id
  }
  const hosts = places.map((place, at) => {
    const [path = '', address = '10.0.0.1'] = place.replace('Acme:', '').split(' ')
    const vault = place.startsWith('Acme:') ? team : own
    return hostIn(vault, { label: 'web', address, parentGroupId: groupAt(vault, path), config: configs[at] ?? {} })
  })
  const nameOf = hostNames({
    hosts: new Map(hosts.map((host) => [host.id, host])),
    groups,
    identities: new Map([[deploy.id, deploy]]),
    vaults: [own, team],
  })
  return hosts.map(nameOf)
}

test.each<[string, places: string[], names: string[], configs?: ConfigOverrides[]]>([
  ['the only one', ['Managed/North'], ['web']],
  ['customers in a common group', ['Managed/North', 'Managed/South'], ['North · web', 'South · web']],
  [
    'two of one customer',
    ['Managed/North/prod', 'Managed/North/test', 'Managed/South/prod'],
    ['North › prod · web', 'North › test · web', 'South · web'],
  ],
  ['one outside of all groups', [' 10.0.0.9', 'North'], ['10.0.0.9 · web', 'North · web']],
  ['one of a team', ['North', 'Acme:North'], ['North · web', 'Acme · web']],
  ['addresses', ['North 10.0.0.1', 'North 10.0.0.2'], ['10.0.0.1 · web', '10.0.0.2 · web']],
  [
    'accounts',
    ['North', 'North'],
    ['root@10.0.0.1 · web', 'deploy@10.0.0.1 · web'],
    [{ username: 'root' }, { identityId: deploy.id }],
  ],
])('hosts of one label are told apart: %s', (_case, places, names, configs) => {
  expect(namesAt(places, configs)).toEqual(names)
})

test('hosts behind different ports of one address are told apart', () => {
  const jumpHosts = [2201, 2202].map((sshPort) =>
    hostIn(own, { label: 'gw', address: '192.0.2.1', config: { sshPort } }),
  )
  const hosts = jumpHosts.map(({ id }) =>
    hostIn(own, { label: 'db', address: '10.0.0.5', config: { hostChain: [id] } }),
  )
  const nameOf = hostNames({
    hosts: new Map([...jumpHosts, ...hosts].map((host) => [host.id, host])),
    groups: new Map(),
    identities: new Map(),
    vaults: [own],
  })
  expect(hosts.map(nameOf)).toEqual(['192.0.2.1:2201 · db', '192.0.2.1:2202 · db'])
})

test('what was called after its group is called as it is today, unless it was renamed', () => {
  const host = hostIn(own, { label: 'web' })
  const nameOf = hostNames({
    hosts: new Map([[host.id, host]]),
    groups: new Map(),
    identities: new Map(),
    vaults: [own],
  })
  const kept = ['North · web', 'North · shop'].map((label) => nameOf({ id: host.id, label }))
  expect(kept).toEqual(['web', 'North · shop'])
})
