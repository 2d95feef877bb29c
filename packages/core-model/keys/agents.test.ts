/*
 * Checks which sockets or pipes are tried for each agent and platform, and which typed agent paths
 * are refused. Nothing is opened: both functions work only on the strings they are given.
 */
import { expect, test } from 'vitest'
import { agentCandidates, agentPathProblem, WINDOWS_AGENT_PIPE } from './agents.ts'

test('the sockets to try depend on the agent and the platform', () => {
  // The slash at the end of the home directory must not be doubled in the paths below.
  const linux = { platform: 'linux', home: '/home/me/' }
  expect(agentCandidates('system', linux)).toEqual([])
  expect(agentCandidates('system', { ...linux, sshAuthSock: '/run/agent' })).toEqual(['/run/agent'])
  expect(agentCandidates('custom', { ...linux, customPath: '/my/agent' })).toEqual(['/my/agent'])
  expect(agentCandidates('1password', linux)).toEqual(['/home/me/.1password/agent.sock'])
  expect(agentCandidates('bitwarden', { ...linux, platform: 'darwin' })).toEqual([
    '/home/me/.bitwarden-ssh-agent.sock',
    '/home/me/Library/Containers/com.bitwarden.desktop/Data/.bitwarden-ssh-agent.sock',
  ])
  // Without `sshAuthSock`, these three sources share one pipe on Windows, and `home` is not used.
  const windows = { platform: 'win32', home: 'C:\\Users\\me' }
  for (const source of ['system', '1password', 'bitwarden'] as const)
    expect(agentCandidates(source, windows)).toEqual([WINDOWS_AGENT_PIPE])
})

// A Windows pipe is recognised before other paths with two leading slashes, since those count as
// another computer. Its name must be non-empty and free of slashes and backslashes, which rules
// out "a\b".
test.each([
  [' ', 'linux', 'empty'],
  ['/run/agent', 'linux', null],
  ['~/agent', 'linux', 'notAbsolute'],
  ['/run/a\0b', 'darwin', 'notAbsolute'],
  [WINDOWS_AGENT_PIPE, 'win32', null],
  ['//./pipe/agent', 'win32', null],
  ['\\\\.\\pipe\\', 'win32', 'notAbsolute'],
  ['\\\\.\\pipe\\a\\b', 'win32', 'notAbsolute'],
  ['\\\\server\\pipe\\agent', 'win32', 'otherComputer'],
  ['c:/agent', 'win32', null],
  ['agent', 'win32', 'notAbsolute'],
])('agent path %j on %s: %s', (path, platform, problem) => expect(agentPathProblem(path, platform)).toBe(problem))
