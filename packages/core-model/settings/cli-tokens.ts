/**
 * The permissions of a command line token, in the order in which they are stored and displayed. "read-only" limits the
 * others.
 */
export const CLI_SCOPES = ['hosts', 'connect', 'run', 'sftp', 'read-only'] as const
export type CliScope = (typeof CLI_SCOPES)[number]

/** Identifies the tokens, also for programs that search for leaked secrets. */
export const TOKEN_PREFIX = 'vlm_'
export const MAX_TOKEN_NAME = 64
