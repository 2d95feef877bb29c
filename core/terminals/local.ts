/*
 * Opens terminals on this computer and lists its shells. A request is first turned into a complete
 * program with file, arguments, folder and environment, and only then handed to the pty. The list
 * is read from the system again for each request, so a newly installed shell needs no restart.
 */
import { existsSync, readFileSync } from 'node:fs'
import { homedir, userInfo } from 'node:os'
import { basename } from 'node:path'
import { RpcError } from '#rpc/errors'
import type { Params, Result } from '#rpc/methods'
import type { Area } from '../area.ts'
import { findProgram } from '../programs.ts'
import { openPty } from './pty.ts'
import type { Streams } from './streams.ts'

type Shell = Result<'pty.shells'>['shells'][number]

export function localTerminals(streams: Streams): Area {
  return {
    capabilities: ['pty'],
    methods: {
      'pty.open': (request) => openPty(streams, programOf(request)),
      'pty.shells': () => ({ shells: listShells() }),
    },
  }
}

function programOf(request: Params<'pty.open'>): Parameters<typeof openPty>[1] {
  const { shell, args, cwd = homedir(), env, detectedOnly, ...terminal } = request
  const shells = listShells()
  // A shell may be given by id or path, such as "bash" or "/bin/bash". If none is given, the
  // default one is taken.
  const wanted = shells.find(({ id, path, isDefault }) => (shell ? shell === id || shell === path : isDefault))
  const file = wanted?.path ?? (detectedOnly ? undefined : findProgram(shell ?? '/bin/sh'))
  if (!file) throw new RpcError('INVALID_PARAMS', `There is no shell ${shell}`, { field: 'shell' })
  // The "." entry is visible only if the folder may be entered.
  if (!cwd || !existsSync(`${cwd}/.`))
    throw new RpcError('INVALID_PARAMS', `There is no folder ${cwd}`, { field: 'cwd' })
  // The core's own variable is not passed on. Variables of the request win over inherited ones.
  const { VELMARCH_NODE: _, ...own } = process.env
  return { ...terminal, file, args: args ?? wanted?.args ?? [], cwd, env: { ...own, ...env } }
}

/** The shells that this system lists, the user's own first. */
function listShells(): Shell[] {
  const own = process.env['SHELL'] || userInfo().shell || '/bin/sh'
  const named = existsSync('/etc/shells') ? readFileSync('/etc/shells', 'utf8').split('\n') : []
  const shells = new Map<string, Shell>()
  // The user's own shell goes first because the first path of a name wins: with /usr/bin/zsh as
  // own, /bin/zsh is left out. Comments and blank lines of the file fail the test for a leading
  // slash.
  for (const path of [own, ...named]) {
    const name = basename(path)
    // The same shell is often listed twice, as /bin/sh and /usr/bin/sh.
    if (!path.startsWith('/') || NO_SHELLS.has(name) || shells.has(name) || !findProgram(path)) continue
    // If the user's own shell was skipped, no entry is the default, and a request without a shell
    // falls back to /bin/sh.
    shells.set(name, { id: name, name, path, args: [], isDefault: path === own })
  }
  return [...shells.values()]
}

const NO_SHELLS = new Set(['nologin', 'false'])
