/*
 * Checks the ssh commands and addresses twice: as exact text, and by handing them to a real shell
 * and ssh. The second way needs both programs on the machine, but no server, because ssh is told
 * only to print the configuration it arrived at.
 */
import { execFileSync, spawnSync } from 'node:child_process'
import { expect, test } from 'vitest'
import { hostSshCommand, hostSshUrl, linkTargetLabel, ruleToSshCommand } from './ssh-text.ts'

const web = { username: 'admin', address: 'web1', port: 2222 }
const forward = { bindAddress: '::1', bindPort: 8080, destHost: 'db', destPort: 5432 }

test.each([
  [ruleToSshCommand({ ...forward, kind: 'local' }, web), "ssh -N -L '[::1]:8080:db:5432' -p 2222 admin@web1"],
  [
    ruleToSshCommand({ ...forward, kind: 'remote' }, web, [web]),
    "ssh -N -R '[::1]:8080:db:5432' -p 2222 -J admin@web1:2222 admin@web1",
  ],
  [ruleToSshCommand({ ...forward, kind: 'dynamic', bindAddress: '' }, { address: '::1' }), 'ssh -N -D 8080 ::1'],
  [hostSshCommand({ username: "o'neil", address: 'web1', port: 22 }), `ssh 'o'\\''neil@web1'`],
  [hostSshCommand({ username: '=ls', address: 'web1', port: 22 }), "ssh '=ls@web1'"],
  [hostSshUrl({ username: 'a b', address: 'fe80::1', port: 22 }), 'ssh://a%20b@[fe80::1]'],
  [hostSshUrl(web), 'ssh://admin@web1:2222'],
  [linkTargetLabel({ protocol: 'telnet', address: '::1', port: null }), '[::1]:23'],
])('the command or address: %s', (text, expected) => {
  expect(text).toBe(expected)
})

/** Runs the command so that ssh only prints its configuration. */
const dryRun = (command: string) => ['-c', command.replace('ssh', 'ssh -G -F none')]

test('ssh parses the jump hosts correctly', () => {
  const command = hostSshCommand(web, [
    { address: 'a', port: 2200 },
    { username: 'u', address: '2001:db8::1' },
  ])
  // The lack of a port on the second hop must survive, and its brackets with it. If ssh refuses
  // the command, execFileSync throws and the test fails.
  expect(execFileSync('sh', dryRun(command), { encoding: 'utf8', stdio: 'pipe' })).toContain(
    'proxyjump a:2200,u@[2001:db8::1]',
  )
})

test('a user name cannot become an option', () => {
  // The extra word matters: if the user name were read as an option, "uptime" would become the
  // host and ssh would print the proxy command.
  const command = `${hostSshCommand({ username: '-oProxyCommand=evil', address: 'web1' })} uptime`
  expect(spawnSync('sh', dryRun(command), { encoding: 'utf8' }).stdout).not.toContain('proxycommand')
})
