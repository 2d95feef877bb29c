/*
 * Runs the requested report functions on one set of facts and adds the team, the time and the
 * columns to each result.
 */
import { REPORT_COLUMNS, REPORT_IDS, type ReportId, type TeamReport } from '#core-model/account/team-reports'
import { accessReport, expiringReport, keyAgeReport } from './access.ts'
import { complianceReport, devicesReport, keyProblemsReport } from './devices.ts'
import type { ReportContent, ReportFacts } from './facts.ts'
import { auditReport, headroomReport, historyReport } from './history.ts'
import { lockoutsReport, mfaReport, unverifiedReport } from './members.ts'

/**
 * Keyed by ReportId, so an id without a function does not compile.
 */
const REPORTS: Readonly<Record<ReportId, (facts: ReportFacts) => ReportContent>> = {
  access: accessReport,
  mfa: mfaReport,
  devices: devicesReport,
  keyAge: keyAgeReport,
  unverified: unverifiedReport,
  expiring: expiringReport,
  compliance: complianceReport,
  audit: auditReport,
  history: historyReport,
  headroom: headroomReport,
  lockouts: lockoutsReport,
  keyProblems: keyProblemsReport,
}

export function buildReports(facts: ReportFacts, ids: readonly ReportId[] = REPORT_IDS): TeamReport[] {
  const { now: generatedAt, head } = facts
  // Filtering the full list, not `ids`, fixes the order and drops duplicates: asking for mfa,
  // access, mfa gives each of them once.
  return REPORT_IDS.filter((id) => ids.includes(id)).map((id) => {
    const { rows, notes = [] } = REPORTS[id](facts)
    // The columns are copied, so that changing a report cannot alter the shared constant.
    return { id, teamId: head.teamId, generatedAt, columns: [...REPORT_COLUMNS[id]], rows, notes }
  })
}
