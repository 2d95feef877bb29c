/** What a token of the command line may do, in the order in which it is kept and shown. "read-only" narrows the others. */
export const CLI_SCOPES = ['hosts', 'connect', 'run', 'sftp', 'read-only'] as const
export type CliScope = (typeof CLI_SCOPES)[number]

/** Tells a token from other secrets, also for programs that look for leaked ones. */
export const TOKEN_PREFIX = 'vlm_'
export const MAX_TOKEN_NAME = 64
