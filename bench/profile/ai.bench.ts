// Text for an AI provider is searched for every stored secret: 8 KiB with 20,000 hosts' passwords.
import { startContainer } from '../../test/main/container.ts'
import { makeLibrary } from '../../test/profile/library.ts'
import { time } from '../shared/profile.ts'

/**
 * Fills the personal vault of a running container with a library in which every host has its own
 * password, turns the AI on and asks for the same preview three times. Repeating it shows whether
 * later previews are cheaper than the first.
 */
const main = await startContainer()
const { app } = main.container
const { id: vaultId } = await app.vaults.personal()
const { groups, hosts, tags, identities, keys } = makeLibrary(20_000, 500)
/**
 * Random passwords, so that there are 20,000 different secrets to look for.
 */
const locked = hosts.map((host) => ({ ...host, config: { ...host.config, password: crypto.randomUUID() } }))
await app.store.putItems(
  [...tags, ...keys, ...identities, ...groups, ...locked].map((item) => ({ entity: { ...item, vaultId } })),
)
const provider = { kind: 'openai', baseUrl: 'http://localhost', model: 'any' } as const
await app.settings.set({ aiEnabled: true, 'ai.provider': provider })
/**
 * 48 characters repeated 170 times are 8,160, just under 8 KiB.
 */
const question = { prompt: 'why', selectedText: 'login failed for user ada at port 22, id=4f9d6a\n'.repeat(170) }
for (const which of ['the first', 'the second', 'the third'])
  await time(`${which} preview (150 ms at most)`, () => main.invoke('ai.preview', question))
await main.close()
