/*
 * Lets an owner supervise a team through proposals, reports, and settings that are read from and
 * written to the server. Proposals pass through the trust state: they are opened, looked up,
 * carried out by means of the owner's changes given as a parameter, and then closed. The digest
 * and SAML operations are plain requests that sign nothing here.
 */
import { internalError } from '#core-model/errors'
import type { AccountPort } from '#services/account/account'
import { carryOut, type OwnersChanges } from '../team-flows/accepted-proposal.ts'
import { closeProposal, openProposals, proposeChange } from '../team-flows/proposals.ts'
import { teamReports } from '../team-flows/reports/reports.ts'
import type { AccountContext } from './context.ts'

/** How an owner supervises a team: proposals, reports, and the records that only the server has. */
export const oversightOperations = (account: AccountContext, owner: OwnersChanges) =>
  ({
    teamProposals: async (teamId) => (await openProposals(await account.trust(), teamId)).map(({ view }) => view),
    proposeTeamChange: async (teamId, change) => proposeChange(await account.trust(), teamId, change),
    resolveTeamProposal: async (teamId, proposalId, accept) => {
      const state = await account.trust()
      // Looked up afresh among the open proposals, so one that was closed in the meantime ends as
      // NOT_FOUND.
      const open = (await openProposals(state, teamId)).find(({ view }) => view.proposalId === proposalId)
      if (!open) throw internalError('NOT_FOUND', 'No such open proposal')
      const { proposal, view } = open
      if (accept) {
        // A problem blocks only accepting. A proposal that has one can still be declined.
        if (view.problem !== null) throw internalError(view.problem, 'This proposal cannot be accepted')
        await carryOut(state, owner, proposal)
      }
      // Closed after carryOut, because a failure there must leave the proposal open for another
      // attempt.
      await closeProposal(state, proposal, accept ? 'accepted' : 'declined')
      const engine = await account.requireEngine()
      engine.markVaultsStale()
      // Not awaited, so the answer does not wait for the sync.
      void engine.syncNow()
    },

    teamReports: async (teamId, ids) => teamReports(await account.trust(), teamId, ids),
    recordReportExport: async (id, report, format) => {
      await (await account.api())['teams.reports.exported']({ params: { id }, body: { report, format } })
    },

    teamChainStatus: async (id) => (await account.api())['teams.chain.get']({ params: { id } }),
    teamDigest: async (id) => (await account.api())['teams.digest.get']({ params: { id } }),
    setTeamDigest: async (id, frequency) =>
      (await account.api())['teams.digest.put']({ params: { id }, body: { frequency } }),
    teamSaml: async (id) => (await account.api())['teams.saml.get']({ params: { id } }),
    setTeamSaml: async (id, body) => (await account.api())['teams.saml.put']({ params: { id }, body }),
    removeTeamSaml: async (id) => (await account.api())['teams.saml.delete']({ params: { id }, body: {} }),
  }) satisfies Partial<AccountPort>
export type OversightOperation = keyof ReturnType<typeof oversightOperations>
