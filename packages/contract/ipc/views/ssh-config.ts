import { z } from 'zod'

/** A line of the linked ssh_config that is not used, or not as written. */
export const SshConfigLinkNote = z.object({
  directive: z.string(),
  file: z.string(),
  line: z.int(),
  reason: z.enum([
    'match-block',
    'not-used',
    'host-keys',
    'connection-sharing',
    'forward-agent-path',
    'pattern-forward',
    'overridden',
    'proxy-conflict',
    'invalid',
  ]),
})
export type SshConfigLinkNote = z.infer<typeof SshConfigLinkNote>

/** The state of the link between the person's ssh_config and the group of its hosts. */
export const SshConfigLinkState = z.object({
  enabled: z.boolean(),
  path: z.string(),
  /** The group of the linked hosts; null while the link is turned off. */
  groupId: z.string().nullable(),
  error: z.string().nullable(),
  /** Include lines that matched no file. */
  missingIncludes: z.array(z.object({ file: z.string(), line: z.int(), pattern: z.string() })),
  hosts: z.array(
    z.object({
      hostId: z.string(),
      alias: z.string(),
      /** Whether this is a jump host without a Host block of its own. */
      derived: z.boolean(),
      file: z.string(),
      line: z.int(),
      readOnly: z.boolean(),
      /** Changes whenever the settings for this host in the file change. */
      version: z.string(),
      identityFiles: z.array(z.string()),
      identitiesOnly: z.boolean(),
      proxyCommand: z.string().optional(),
      notes: z.array(SshConfigLinkNote),
    }),
  ),
})
export type SshConfigLinkState = z.infer<typeof SshConfigLinkState>
