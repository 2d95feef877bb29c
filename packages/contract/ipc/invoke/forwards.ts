import { z } from 'zod'
import { Id } from '#core-model/base'
import { type InvokeTable, Nothing } from '../conventions.ts'
import { FwdApproval, FwdStatus, FwdTestResult } from '../views/forwards.ts'

const OneRule = z.object({ ruleId: Id })

export const forwardInvokes = {
  'fwd.start': { in: OneRule, out: FwdStatus },
  'fwd.stop': { in: OneRule, out: Nothing },
  'fwd.status': { in: Nothing, out: z.array(FwdStatus) },
  'fwd.test': { in: OneRule, out: FwdTestResult },
  /** Null if the rule needs no approval, or if its current version was approved on this device. */
  'fwd.approval': { in: OneRule, out: FwdApproval.nullable() },
  'fwd.approve': { in: OneRule.extend({ key: z.string() }), out: Nothing },
} satisfies InvokeTable
