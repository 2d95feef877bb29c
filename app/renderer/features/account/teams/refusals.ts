import { isVelmarchError } from '#core-model/errors'

/** The id of the rule that the owner has to approve what relaxes a policy. */
const RELAX_APPROVAL_RULE = 'R-P2'

/** Whether the refused change needs the owner's approval, and so can be sent as a proposal. */
export function needsProposal(refusal: unknown): boolean {
  if (isVelmarchError(refusal, 'TEAM_PROPOSAL_REQUIRED')) return true
  if (!isVelmarchError(refusal, 'TEAM_CHANGE_NOT_ALLOWED')) return false
  const { details } = refusal
  return typeof details === 'object' && details !== null && 'rule' in details && details.rule === RELAX_APPROVAL_RULE
}
