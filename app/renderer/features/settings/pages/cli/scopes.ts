/*
 * Tables for the token form and the token list: the translation key of each scope, and the
 * lifetimes on offer with their length in milliseconds.
 */
import type { CliScope } from '#core-model/settings/cli-tokens'

const HOUR = 3_600_000
const DAY = 24 * HOUR

/**
 * The `satisfies` check makes a scope without a key a type error.
 */
export const SCOPE_KEYS = {
  hosts: 'cli.scope.hosts',
  connect: 'cli.scope.connect',
  run: 'cli.scope.run',
  sftp: 'cli.scope.sftp',
  'read-only': 'cli.scope.readOnly',
} as const satisfies Record<CliScope, string>

export const LIFETIMES = [
  { value: '1d', ms: DAY },
  { value: '7d', ms: 7 * DAY },
  { value: '30d', ms: 30 * DAY },
  { value: '90d', ms: 90 * DAY },
  { value: '365d', ms: 365 * DAY },
] as const
