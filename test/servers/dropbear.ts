/*
 * Borrows the account, login key and temporary folder of an OpenSSH server, then runs Dropbear on
 * a port of its own for that same account. Both servers run until `stop`.
 */
import { execFileSync } from 'node:child_process'
import { mkdirSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { startServer } from './servers.ts'
import { homeOf, type Login, startSshServer } from './sshd.ts'

/**
 * A command that contains "sftp" ends with status 127, like a missing program. Others, such as
 * `ls`, run through eval, and a login without a command gets sh.
 */
const WITHOUT_SFTP = 'case $SSH_ORIGINAL_COMMAND in *sftp*) exit 127; esac; eval "${SSH_ORIGINAL_COMMAND:-exec sh}"'

/**
 * Runs Dropbear like on a router, without an SFTP server. Needs root, because it reads keys only from an account's home
 * folder.
 */
export async function startDropbear(): Promise<Login & { stop: () => Promise<void> }> {
  const owner = await startSshServer({ shell: '/bin/sh' })
  const { host, username, folder, privateKey, publicKey } = owner
  mkdirSync(join(homeOf(owner), '.ssh'), { mode: 0o755 })
  writeFileSync(join(homeOf(owner), '.ssh/authorized_keys'), `${publicKey}\n`, { mode: 0o644 })
  const hostKey = join(folder, 'host_dropbear')
  execFileSync('dropbearkey', ['-t', 'ed25519', '-f', hostKey], { stdio: 'ignore' })
  const options = ['-F', '-E', '-m', '-r', hostKey, '-P', join(folder, 'pid'), '-c', WITHOUT_SFTP]
  const { port, stop } = await startServer('/usr/sbin/dropbear', (port) => [...options, '-p', `${host}:${port}`])
  // The owner's stop deletes the account and the folder, so Dropbear has to end first.
  return { host, port, username, folder, privateKey, stop: () => stop().then(owner.stop) }
}
