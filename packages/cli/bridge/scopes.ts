/*
 * Decides which operations the scopes of a token permit, and validates a choice of scopes. One
 * table links each operation to the scope it needs, and its keys are also the names that a request
 * may use. The scope `read-only` grants nothing: it takes writing operations away from what the
 * other scopes give. A refused call is returned as text, while an invalid choice of scopes throws.
 */
import { internalError } from '#core-model/errors'
import { CLI_SCOPES, type CliScope } from '#core-model/settings/cli-tokens'
import type { CliCall, CliOp } from './arguments.ts'

/** The scope that each operation requires. */
const NEEDS = {
  whoami: undefined,
  'hosts.list': 'hosts',
  'terminal.open': 'connect',
  'snippet.run': 'run',
  'sftp.get': 'sftp',
  'sftp.put': 'sftp',
} as const satisfies Record<CliOp, CliScope | undefined>

/** Operations that a read-only token may not use. */
const WRITES: ReadonlySet<string> = new Set<CliOp>(['terminal.open', 'snippet.run', 'sftp.put'])

/**
 * `Object.hasOwn` keeps inherited names such as `toString` from passing as operations.
 */
export const isCliOp = (value: unknown): value is CliOp => typeof value === 'string' && Object.hasOwn(NEEDS, value)
const isCliScope = (value: unknown): value is CliScope => CLI_SCOPES.some((scope) => scope === value)
export const sortScopes = (list: readonly unknown[]): CliScope[] => CLI_SCOPES.filter((scope) => list.includes(scope))

function scopeAllows(scopes: readonly CliScope[], op: CliOp): boolean {
  // Comes before the needed scope: with `run` and `read-only`, `snippet.run` is still refused.
  if (WRITES.has(op) && scopes.includes('read-only')) return false
  const needed = NEEDS[op]
  return needed === undefined || scopes.includes(needed)
}

/** The reason why a token with these scopes may not make this call. Undefined if it may. */
export function scopeRefusal(scopes: readonly CliScope[], { op, args }: CliCall): string | undefined {
  const isReadOnly = scopes.includes('read-only')
  // A download is not in `WRITES`, so it is only refused here, when it may replace a local file.
  if (op === 'sftp.get' && args.overwrite && isReadOnly)
    return 'This token is read-only, so it cannot replace a local file (--overwrite).'
  if (scopeAllows(scopes, op)) return undefined
  return `This token does not allow that: it needs the ${NEEDS[op]} scope${isReadOnly ? ' without read-only' : ''}.`
}

export function validScopes(list: unknown): CliScope[] {
  if (!Array.isArray(list) || list.length === 0) throw internalError('VALIDATION', 'Choose at least one scope')
  for (const [index, scope] of list.entries()) {
    if (!isCliScope(scope)) throw internalError('VALIDATION', 'Unknown scope')
    // `indexOf` finds the first occurrence: in `['hosts', 'hosts']`, index 1 finds 0, so the scope
    // is a duplicate.
    if (list.indexOf(scope) !== index) throw internalError('VALIDATION', `The scope ${scope} is named twice`)
  }
  const scopes = sortScopes(list)
  if (scopes[0] === 'read-only')
    throw internalError('VALIDATION', 'Read-only only limits other scopes: choose what the token may read')
  return scopes
}
