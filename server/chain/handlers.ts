/*
 * Maps the names of the team chain's API endpoints to the functions that answer them, so that they
 * can be registered together.
 */
import type { Handlers } from '../handler.ts'
import { listAttestations, postAttestation } from './attestations.ts'
import { listKeys, listStatements } from './list.ts'
import { postStatement } from './post.ts'
import { listProposals, postProposal, resolveProposal } from './proposals.ts'
import { getReportData, noteReportExport } from './reports.ts'
import { resendStatement } from './resend.ts'
import { getChain } from './status.ts'

/**
 * Posting and resending a statement are registered under wait, the others as plain functions. With
 * satisfies, each entry is checked against Handlers while the object keeps its own exact type.
 */
export const chainHandlers = {
  'teams.statements.list': listStatements,
  'teams.statements.post': { wait: postStatement },
  'teams.keys.list': listKeys,
  'teams.statements.resend': { wait: resendStatement },
  'teams.chain.get': getChain,
  'teams.proposals.list': listProposals,
  'teams.proposals.post': postProposal,
  'teams.proposals.resolve': resolveProposal,
  'teams.attestations.list': listAttestations,
  'teams.attestations.post': postAttestation,
  'teams.reportData.get': getReportData,
  'teams.reports.exported': noteReportExport,
} satisfies Handlers
