// Imports 20,000 hosts in each format next to 20,000 saved ones, as a window would; then the exports and the link.
import { join } from 'node:path'
import { ImportKind } from '#core-model/records/import-records'
import { writeFiles } from '../../test/import/ssh.ts'
import { startContainer } from '../../test/main/container.ts'
import { fillProfile, time } from '../shared/profile.ts'

/**
 * Generates a file of 20,000 hosts for every import format, previews all of them through the
 * container and commits two. The previews come first, so that each is made against the same saved
 * hosts, and their ids are kept for the commits. After each commit the new hosts are deleted
 * again, which gives the next commit and the exports the same starting point. The link to the SSH
 * configuration comes last, since it changes the profile's settings.
 */
const each = (entry: (n: number, address: string) => string, separator = '\n') =>
  Array.from({ length: 20_000 }, (_, n) => entry(n, `host-${n}.example.com`)).join(separator)

/**
 * The type demands a sample for every kind, and the keys double as file names. Remainders spread
 * the hosts: h201 of the CSV lands in group site/1 with tag t1. In ssh_config every tenth host,
 * such as h1 and h11, jumps through h0.
 */
const FILES: Record<ImportKind, string> = {
  csv: `label,address,username,group,tags\n${each((n, address) => `h${n},${address},ops,site/${n % 200},t${n % 20}`)}`,
  json: `[${each((n, host) => JSON.stringify({ name: `h${n}`, host, port: 2222, user: 'ops' }), ',')}]`,
  ssh_config: each(
    (n, address) =>
      `Host h${n}\n HostName ${address}\n User ops\n IdentityFile ~/key\n${n % 10 === 1 ? ' ProxyJump h0\n' : ''}`,
  ),
  mobaxterm: `[Bookmarks]\n${each((n, address) => `h${n}=#109#0%${address}%22%ops%%-1%-1%%%%%0%0%0%%%-1#MobaFont%10`)}`,
  putty_reg: each(
    (n, address) => `[HKEY_CURRENT_USER\\Software\\SimonTatham\\PuTTY\\Sessions\\h${n}]\n"HostName"="${address}"`,
  ),
  securecrt: `<VanDyke><key name="Sessions">${each(
    (n, address) => `<key name="h${n}"><string name="Hostname">${address}</string><dword name="Port">22</dword></key>`,
  )}</key></VanDyke>`,
  known_hosts: each((_, address) => `${address} ssh-ed25519 ${btoa(address)}`),
}

const main = await startContainer()
const { invoke, dir } = main
const { app } = main.container
await fillProfile(app)
// The ssh_config sample is written twice: under its kind for the import, and as `.ssh/config` for
// the link at the end.
writeFiles(dir, { ...FILES, key: 'no key', '.ssh/config': FILES.ssh_config })

const previews = new Map<ImportKind, string>()
for (const kind of ImportKind.options) {
  const preview = () => invoke('import.preview', { kind, path: join(dir, kind) })
  previews.set(kind, (await time(`${kind} previewed (2 s at most)`, preview)).previewId)
}
const choices = { perConflict: {}, targetVaultId: (await app.vaults.personal()).id }
for (const kind of ['csv', 'ssh_config'] as const) {
  const commit = () => invoke('import.commit', { previewId: previews.get(kind)!, choices })
  // Remembers the hosts from before the commit, as the response is used only for its count of
  // created records.
  const before = new Set((await app.entities.listAll('host')).map(({ id }) => id))
  console.log((await time(`${kind} committed (5 s at most)`, commit)).created)
  // An id seen before becomes an empty list and drops out, which leaves just the imported hosts to
  // delete.
  await app.entities.delete((await app.entities.listAll('host')).flatMap(({ id }) => (before.has(id) ? [] : id)))
}

await time('20,000 hosts as ssh_config', () => app.exporter.sshConfig())
await time('20,000 hosts as CSV', () => app.exporter.csv())

await time('20,000 hosts linked', async () => {
  await app.settings.set({ 'ssh.configLink': true })
  await invoke('sshConfig.state')
})
/**
 * The imported hosts are deleted by now, but `.ssh/config` has an entry named h10000 too.
 */
const linked = (await app.entities.listAll('host')).find(({ label }) => label === 'h10000')!
await time('one of them edited, written and read again', async () => {
  await app.entities.save({ ...linked, address: 'moved.example.com' })
  await invoke('sshConfig.state')
})
await main.close()
