import { z } from 'zod'
import type { FwdApproval as Approval } from '#core-model/records/approvals'
import { Id, Port } from '#core-model/base'
import { ForwardKind } from '#core-model/records/forwards'
import { RpcErrorData } from '#rpc/types'
import { UInt } from '../conventions.ts'

/** The state of a port forwarding rule. */
export const FwdStatus = z.object({
  ruleId: Id,
  /**
   * "needs-input" means that the connection needs an answer, but the person could not be asked. "needs-approval" means
   * that the rule must be approved on this device first.
   */
  state: z.enum(['stopped', 'starting', 'active', 'reconnecting', 'error', 'needs-input', 'needs-approval']),
  fwdId: z.string().optional(),
  boundPort: Port.optional(),
  activeConnections: UInt,
  error: RpcErrorData.optional(),
  /** Whether the rule was started automatically. Set only while it is starting or active. */
  auto: z.boolean().optional(),
  /** Set while it runs as it was started, though its rule or host has been edited since. */
  outdated: z.boolean().optional(),
  /** Kept after the rule is running again. */
  lastError: z.object({ error: RpcErrorData, at: z.number() }).optional(),
  /** While it reconnects: the number of the next attempt, the number of attempts, and the time. */
  attempt: UInt.optional(),
  maxAttempts: UInt.optional(),
  retryAt: z.number().optional(),
})
export type FwdStatus = z.infer<typeof FwdStatus>

export const FwdApproval = z.object({
  ruleId: Id,
  key: z.string(),
  label: z.string(),
  kind: ForwardKind,
  hostId: Id,
  bindAddress: z.string(),
  bindPort: Port,
  destHost: z.string().optional(),
  destPort: Port.optional(),
  exposed: z.boolean(),
  shared: z.boolean(),
  vaultName: z.string().optional(),
  target: z
    .object({ label: z.string(), address: z.string(), port: Port.nullable(), hostKeys: z.array(z.string()) })
    .optional(),
}) satisfies z.ZodType<Approval, Approval>
export type FwdApproval = z.infer<typeof FwdApproval>

const answered = z.enum(['reached', 'open'])
const unanswered = z.enum(['closed', 'refused', 'socks-failed', 'not-running'])
/**
 * "reached": the destination sent data. "open": the connection stayed open, but no data arrived. "closed": the
 * connection was closed again.
 */
export const FwdTestResult = z.discriminatedUnion('result', [
  z.object({ result: answered, ms: z.number() }),
  z.object({ result: unanswered }),
  z.object({ result: z.literal('failed'), message: z.string() }),
])
export type FwdTestResult = z.infer<typeof FwdTestResult>
