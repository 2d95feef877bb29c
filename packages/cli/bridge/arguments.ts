/*
 * Turns the untyped arguments of a command-line operation into a typed call, or throws a
 * CliProtocolError. The operation selects a branch, which first checks that the object has exactly
 * the expected keys and then passes each field to a checker for its kind. The result is built anew
 * from the checked fields. No disk or host is consulted, so an accepted call can still name
 * something that does not exist.
 */
import { hasUnsafeChars } from '#core-model/text/unsafe-text'
import { CliProtocolError } from '../errors.ts'
import { pathsOf } from '../link/endpoint.js'

const MAX_NAME = 256
const MAX_PATH = 4096
const MAX_RUN_HOSTS = 200
const MAX_VARS = 64
const MAX_VALUE = 4096

/** Names with a leading "$" are built-in variables, so this pattern prevents setting them from outside. */
const VAR_NAME_RE = /^(?!__)[A-Za-z_][\w.-]{0,63}$/

/**
 * The keys are the operation names. A new one also needs a case in checkArgs, whose switch has no
 * default.
 */
export interface CliArgs {
  whoami: Record<never, never>
  'hosts.list': Record<never, never>
  'terminal.open': { host: string }
  'snippet.run': { snippet: string; hosts: string[]; vars: Record<string, string> }
  'sftp.get': { host: string; remotePath: string; localDir: string; overwrite: boolean }
  'sftp.put': { host: string; localPath: string; remoteDir: string; overwrite: boolean }
}

export type CliOp = keyof CliArgs
/** An operation with its validated arguments. */
export type CliCall = { [Op in CliOp]: { op: Op; args: CliArgs[Op] } }[CliOp]

export function checkArgs(op: CliOp, args: unknown, platform: string = process.platform): CliCall {
  switch (op) {
    case 'whoami':
    case 'hosts.list':
      // Even without arguments an object is required: {} passes, while undefined, null and [] are
      // refused.
      object(args, 'args', [])
      return { op, args: {} }
    case 'terminal.open': {
      const { host } = object(args, 'args', ['host'])
      return { op, args: { host: name(host, 'host') } }
    }
    case 'snippet.run': {
      const { snippet, hosts, vars } = object(args, 'args', ['snippet', 'hosts', 'vars'])
      // Repeated hosts are not merged, and each counts towards the limit.
      if (!Array.isArray(hosts) || hosts.length === 0 || hosts.length > MAX_RUN_HOSTS)
        throw new CliProtocolError(`hosts must name 1 to ${MAX_RUN_HOSTS} hosts`)
      return {
        op,
        args: {
          snippet: name(snippet, 'snippet'),
          hosts: hosts.map((host) => name(host, 'a host')),
          vars: variables(vars),
        },
      }
    }
    case 'sftp.get': {
      const { host, remotePath: path, localDir, overwrite } = object(args, 'args', GET_KEYS)
      return {
        op,
        args: {
          host: name(host, 'host'),
          remotePath: remotePath(path, 'remotePath'),
          localDir: localPath(localDir, 'localDir', platform),
          overwrite: bool(overwrite, 'overwrite'),
        },
      }
    }
    case 'sftp.put': {
      const { host, localPath: path, remoteDir, overwrite } = object(args, 'args', PUT_KEYS)
      return {
        op,
        args: {
          host: name(host, 'host'),
          localPath: localPath(path, 'localPath', platform),
          remoteDir: remotePath(remoteDir, 'remoteDir'),
          overwrite: bool(overwrite, 'overwrite'),
        },
      }
    }
  }
}

/**
 * Assigned after checkArgs is defined but before anyone can call it from a loaded module. The
 * const assertion keeps the literal key names, which type the destructured fields.
 */
const GET_KEYS = ['host', 'remotePath', 'localDir', 'overwrite'] as const
const PUT_KEYS = ['host', 'localPath', 'remoteDir', 'overwrite'] as const

/** Returns the value if it is an object with exactly these keys. */
export function object<Key extends string>(value: unknown, what: string, keys: readonly Key[]): Record<Key, unknown> {
  if (!isPlainObject(value)) throw new CliProtocolError(`${what} is not an object`)
  if (!hasExactly(value, keys)) throw new CliProtocolError(`${what} must have exactly ${keys.join(', ') || 'nothing'}`)
  return value
}

function hasExactly<Key extends string>(value: object, keys: readonly Key[]): value is Record<Key, unknown> {
  // Equal counts plus the presence of each key rule out extras. For the single key host, { host,
  // port } fails on the count, 2 against 1, and { port } fails because host is absent. Inherited
  // properties do not count.
  return Object.keys(value).length === keys.length && keys.every((key) => Object.hasOwn(value, key))
}

function variables(value: unknown): Record<string, string> {
  if (!isPlainObject(value)) throw new CliProtocolError('vars is not an object')
  const entries = Object.entries(value)
  if (entries.length > MAX_VARS) throw new CliProtocolError(`at most ${MAX_VARS} variables`)
  return Object.fromEntries(
    entries.map(([key, text]) => {
      // The first character must be a letter or underscore, two leading underscores are refused,
      // and the whole name has at most 64 characters: _a passes, __a does not.
      if (!VAR_NAME_RE.test(key)) throw new CliProtocolError('a variable name is not valid')
      // Values are looser than names: empty text and line breaks pass, and only a NUL character is
      // refused.
      if (typeof text !== 'string' || text.length > MAX_VALUE || text.includes('\0'))
        throw new CliProtocolError(`a variable's value must be text of at most ${MAX_VALUE} characters`)
      return [key, text]
    }),
  )
}

function name(value: unknown, what: string): string {
  if (!isClean(value, MAX_NAME)) throw new CliProtocolError(`${what} must be a name of 1 to ${MAX_NAME} characters`)
  return value
}

function remotePath(value: unknown, what: string): string {
  if (!isClean(value, MAX_PATH)) throw new CliProtocolError(`${what} must be a path without control characters`)
  // Outer whitespace is refused, not trimmed, so the path that is used is the one that was sent.
  if (value !== value.trim()) throw new CliProtocolError(`${what} must not start or end with a space`)
  return value
}

function localPath(value: unknown, what: string, platform: string): string {
  if (!isClean(value, MAX_PATH)) throw new CliProtocolError(`${what} must be a path`)
  if (!pathsOf(platform).isAbsolute(value)) throw new CliProtocolError(`${what} must be an absolute path`)
  // Windows accepts both slashes as separators, while elsewhere a backslash is an ordinary
  // character in a name. Only whole components count: on Windows C:\a\..\b gives C:, a, .., b and
  // is refused, but C:\a\..b passes.
  const parts = value.split(platform === 'win32' ? /[/\\]/ : '/')
  if (parts.some((part) => part === '.' || part === '..'))
    throw new CliProtocolError(`${what} must not contain . or ..`)
  return value
}

function bool(value: unknown, what: string): boolean {
  if (typeof value !== 'boolean') throw new CliProtocolError(`${what} must be true or false`)
  return value
}

function isClean(value: unknown, longest: number): value is string {
  // The type test comes first, so the later tests can rely on a string. Length counts UTF-16
  // units, so an emoji can take two or more.
  return typeof value === 'string' && value !== '' && value.length <= longest && !hasUnsafeChars(value)
}

function isPlainObject(value: unknown): value is object {
  // typeof also gives 'object' for null and arrays, hence the two extra tests.
  return typeof value === 'object' && value !== null && !Array.isArray(value)
}
