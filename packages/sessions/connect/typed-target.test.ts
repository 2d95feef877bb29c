import { expect, test } from 'vitest'
import { parseConnectInput } from '#core-model/connect/connect-input'
import { approve } from '#services/approvals/approvals'
import { openPorts } from '../../../test/core/sessions.ts'
import { hostIn } from '../../../test/profile/records.ts'
import type { TypedConnect } from './ports.ts'
import { resolveTarget } from './target.ts'
import { typedTarget } from './typed-target.ts'

/** As the person's ssh config would have it. */
const CONFIG: Record<string, Partial<TypedConnect>> = {
  far: { address: '10.0.0.9', username: 'ann', port: 2022, jump: [{ username: null, address: 'hop', port: null }] },
  hop: { address: 'hop.example', username: 'joe', jump: [{ username: null, address: 'gate', port: null }] },
  taken: { address: 'own.example' },
  ring: { jump: [{ username: null, address: 'ring', port: null }] },
}

test('a typed address or command leads where ssh would go, and to a host that is saved with that way and login', async () => {
  const { deps, personal, team, save } = await openPorts()
  const host = (label: string, address: string, config = {}) => hostIn(personal, { label, address, config })
  const gate = host('gate', 'gate.example', { username: 'gate', password: 'secret' })
  // These two share a private address and differ in route and port, so the address alone must not
  // decide which of them is meant.
  const inside = host('web', '10.0.0.5', { username: 'ann', hostChain: [gate.id] })
  const outside = host('other', '10.0.0.5', { username: 'ann', sshPort: 2222 })
  const twins = [host('twin', 'a.example'), host('twin', 'b.example')]
  await save(gate, inside, outside, ...twins, host('both', '10.0.0.6', { username: 'a' }))
  // This label is also the host's own address. Typed, it is taken as an address and not as a name,
  // so the way through the gate is not added.
  await save(host('two', '10.0.0.6', { username: 'b' }), host('10.0.0.7', '10.0.0.7', { hostChain: [gate.id] }))
  await save(host('taken', '10.0.0.8'))
  const theirs = hostIn(team, { label: 'theirs', address: 'prod.example', config: { username: 'ann' } })
  await save(theirs)
  const ports = {
    ...deps,
    // The folder stands for the place where a relative name was found. The target keeps the path
    // without the `file:` prefix.
    readKeyFiles: async (paths: readonly string[]) =>
      paths.map((path) => ({ keyRef: `file:~/Downloads/${path}`, privateKey: '' })),
    // A name without an entry stands for itself, as for a machine that the ssh config does not
    // mention. “ring” has no address and so keeps its name too.
    typedConnect: async ({ address, configName = address }: { address: string; configName?: string }) => {
      return { address: configName, jump: [], ...CONFIG[configName] }
    },
  }
  const targetOf = async (text: string) => {
    const read = parseConnectInput(text)
    if (!read.ok) throw new Error(read.error)
    return (await typedTarget(ports, read.link)).target
  }
  const hop = { address: 'gate.example', port: 22, username: 'gate', hostId: gate.id }

  // In “ssh root@web” the name still supplies address, route and `hostId`, but the login is not
  // the saved one, so the target stays `quick`. With `-i`, no saved host is looked for, although
  // “other” has the same address, port and user. “far” needs “hop”, which needs “gate”, so the
  // jumps come out as gate, then hop.
  const cases: [string, unknown][] = [
    ['web', { hostId: inside.id }],
    ['ssh -p 22 ann@WEB', { hostId: inside.id }],
    ['ssh root@web', { quick: { username: 'root', address: '10.0.0.5', port: 22, hostId: inside.id, jump: [hop] } }],
    // The same private address, but not through the jump host.
    ['ann@10.0.0.5', { quick: { username: 'ann', address: '10.0.0.5', port: 22 } }],
    ['10.0.0.7', { quick: { username: '', address: '10.0.0.7', port: 22 } }],
    ['ssh -J gate ann@10.0.0.5', { hostId: inside.id }],
    ['ssh -J gate root@10.0.0.5', { quick: { username: 'root', address: '10.0.0.5', port: 22, jump: [hop] } }],
    ['10.0.0.5:2222', { hostId: outside.id }],
    [
      'ssh -i k.pem -p 2222 ann@10.0.0.5',
      { quick: { username: 'ann', address: '10.0.0.5', port: 2222, keyFiles: ['~/Downloads/k.pem'] } },
    ],
    ['10.0.0.6', { quick: { username: '', address: '10.0.0.6', port: 22 } }],
    [
      'far',
      {
        quick: {
          username: 'ann',
          address: '10.0.0.9',
          port: 2022,
          configName: 'far',
          jump: [hop, { username: 'joe', address: 'hop.example', port: 22, configName: 'hop' }],
        },
      },
    ],
  ]
  // The text is compared along with the target so that a failure shows which case it was.
  for (const [text, target] of cases) expect([text, await targetOf(text)]).toEqual([text, target])
  const prod = 'ann@prod.example'
  expect(await targetOf(prod)).toEqual({ quick: { username: 'ann', address: 'prod.example', port: 22 } })
  // Has to follow the check above: until there is an approval, a shared host is not chosen by its
  // address. An empty profile is enough, because only the existence of an approval counts here.
  await approve(deps.meta, theirs.id, { profile: {}, origins: {} })
  for (const text of [prod, 'theirs']) expect(await targetOf(text)).toEqual({ hostId: theirs.id })
  await expect(targetOf('taken')).rejects.toThrow('uses this name for another machine')
  await expect(targetOf('twin')).rejects.toThrow('Several saved hosts are called “twin”')
  // The entry names itself as its jump host, so the lookup calls itself until it is more than
  // eight levels deep and then gives up.
  await expect(targetOf('ring')).rejects.toThrow('its own jump host')
})

test('the jump hosts of a typed connection follow each other as typed, after those of the first one', async () => {
  const { deps, personal, save } = await openPorts()
  const [first, second, third] = ['first', 'second', 'third'].map((label) =>
    hostIn(personal, { label, address: `${label}.example` }),
  )
  // Keeps the id of “second” and adds a chain, so that reaching it means passing “first”. This
  // copy is saved in its place.
  const gate = { ...second!, config: { hostChain: [first!.id] } }
  await save(first!, gate, third!)
  const hop = (name: string, hostId?: string) => ({ username: '', address: `${name}.example`, port: 22, hostId })
  const jump = [hop('second', gate.id), hop('third', third!.id), hop('fourth')]
  // Only three jumps are typed, and “first” comes from the saved chain of “second”. “fourth” and
  // “last” have no `hostId` and are not saved anywhere.
  const { ctx } = await resolveTarget(deps, { quick: { ...hop('last'), jump } })
  expect(ctx.hops.map(({ host }) => host.address)).toEqual(
    ['first', 'second', 'third', 'fourth'].map((name) => `${name}.example`),
  )
})

// The saved password is used only if both user name and port are those of the saved host. Changing
// either one leaves it out, even though `hostId` still names that host.
test.each([
  ['ann', 22, 'secret'],
  ['root', 22, null],
  ['ann', 2222, null],
])('as %s at port %d, the password of a saved host is %j', async (username, port, password) => {
  const { deps, personal, save } = await openPorts()
  const saved = hostIn(personal, { address: 'web.example', config: { username: 'ann', password: 'secret' } })
  await save(saved)
  const { ctx } = await resolveTarget(deps, { quick: { username, address: 'web.example', port, hostId: saved.id } })
  expect(ctx.resolved.effectivePassword.value).toBe(password)
})

test('a typed host that leads elsewhere since is not opened', async () => {
  const { deps, personal, save } = await openPorts()
  const gate = hostIn(personal, { address: 'gate.example' })
  const typed = hostIn(personal, { address: '10.0.0.5', config: { username: 'ann' } })
  await save(gate, typed)
  // The same target is opened each time, as if it had been kept while the saved host was edited.
  const open = () =>
    resolveTarget(deps, { quick: { username: 'ann', address: '10.0.0.5', port: 22, hostId: typed.id } })
  expect((await open()).host?.id).toBe(typed.id)
  // Each change starts from the original record, so the second one has the old address again and
  // is refused for its new jump host alone.
  for (const change of [{ address: '10.0.0.6' }, { config: { ...typed.config, hostChain: [gate.id] } }]) {
    await save({ ...typed, ...change })
    await expect(open()).rejects.toMatchObject({ code: 'OTHER_MACHINE' })
  }
})
