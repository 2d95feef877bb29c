import { z } from 'zod'

const extra = { id: z.string() }

/**
 * What a file from somebody else brings beyond plain records: it would change how this device treats other hosts, or
 * give a server access to keys. Each takes effect only if the person allows it, by its id.
 */
export const FileExtra = z.discriminatedUnion('kind', [
  z.object({ ...extra, kind: z.literal('setting'), name: z.string(), value: z.unknown() }),
  /** A key for a host of which another key is saved, or that a saved entry revokes. */
  z.object({ ...extra, kind: z.literal('hostKey'), host: z.string(), fingerprint: z.string() }),
  /** A first key for a host that the person has, or that the file does not bring. */
  z.object({ ...extra, kind: z.literal('newHostKey'), host: z.string(), fingerprint: z.string() }),
  /** Refuses a key that is trusted now. */
  z.object({ ...extra, kind: z.literal('revocation'), host: z.string(), fingerprint: z.string() }),
  /** A key that vouches for every host of a pattern. */
  z.object({ ...extra, kind: z.literal('authority'), host: z.string(), fingerprint: z.string() }),
  /** `addresses` are the servers that could use the keys of this device. A long list is cut. */
  z.object({ ...extra, kind: z.literal('agentForwarding'), name: z.string(), addresses: z.array(z.string()) }),
  /** Commands that the terminal would offer as completions. */
  z.object({ ...extra, kind: z.literal('commands'), count: z.int() }),
  /** Hosts that would join a tag of the person's own, on whose hosts snippets run. A long list is cut. */
  z.object({ ...extra, kind: z.literal('tag'), name: z.string(), addresses: z.array(z.string()) }),
  /** New hosts that would inherit the password or the agent forwarding of a group of the person's own. */
  z.object({ ...extra, kind: z.literal('group'), name: z.string(), addresses: z.array(z.string()) }),
  /** Records of the person's own that the file has in another version. A long list of names is cut. */
  z.object({ ...extra, kind: z.literal('replacements'), count: z.int(), names: z.array(z.string()) }),
  z.object({ ...extra, kind: z.literal('background') }),
])
export type FileExtra = z.infer<typeof FileExtra>
