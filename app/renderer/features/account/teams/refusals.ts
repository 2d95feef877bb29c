import { isVelmarchError } from '#core-model/errors'
import { policyErrorText } from '../../../format/policy-error.ts'

/** Lets a form or a toast, which show an error's message, say in the interface's language what the team refused. */
export const explained = <Result>(request: Promise<Result>): Promise<Result> =>
  request.catch((failure: unknown) => {
    throw new Error(policyErrorText(failure), { cause: failure })
  })

/** The rule by which the owner approves what relaxes a policy. */
const RELAX_APPROVAL_RULE = 'R-P2'

/** Whether the owner has to approve the refused change, so that it can be sent as a proposal. */
export function needsProposal(refusal: unknown): boolean {
  if (isVelmarchError(refusal, 'TEAM_PROPOSAL_REQUIRED')) return true
  if (!isVelmarchError(refusal, 'TEAM_CHANGE_NOT_ALLOWED')) return false
  const { details } = refusal
  return typeof details === 'object' && details !== null && 'rule' in details && details.rule === RELAX_APPROVAL_RULE
}
