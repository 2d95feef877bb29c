import { z } from 'zod'
import type { FwdApproval as Approval } from '#core-model/records/approvals'
import { Id, Port } from '#core-model/base'
import { ForwardKind } from '#core-model/records/forwards'
import { RpcErrorData } from '#rpc/types'
import { UInt } from '../conventions.ts'

/** A port forwarding rule as it runs. */
export const FwdStatus = z.object({
  ruleId: Id,
  /**
   * "needs-input": the connection needs an answer that could not be asked for; "needs-approval": the rule waits to be
   * approved on this device.
   */
  state: z.enum(['stopped', 'starting', 'active', 'reconnecting', 'error', 'needs-input', 'needs-approval']),
  fwdId: z.string().optional(),
  boundPort: Port.optional(),
  activeConnections: UInt,
  error: RpcErrorData.optional(),
  /** Started by the application itself; present only while it starts or is active. */
  auto: z.boolean().optional(),
  /** Kept once the rule runs again. */
  lastError: z.object({ error: RpcErrorData, at: z.number() }).optional(),
  /** While it reconnects: the try it waits for, of how many, and when. */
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
/** "reached": the far end spoke; "open": the connection stood without a word; "closed": it was dropped again. */
export const FwdTestResult = z.discriminatedUnion('result', [
  z.object({ result: answered, ms: z.number() }),
  z.object({ result: unanswered }),
  z.object({ result: z.literal('failed'), message: z.string() }),
])
export type FwdTestResult = z.infer<typeof FwdTestResult>
