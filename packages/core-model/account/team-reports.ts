import { z } from 'zod'

export const REPORT_IDS = [
  'access',
  'mfa',
  'devices',
  'keyAge',
  'unverified',
  'expiring',
  'compliance',
  'audit',
  'history',
  'headroom',
  'lockouts',
  'keyProblems',
] as const
export const ReportId = z.enum(REPORT_IDS)
export type ReportId = z.infer<typeof ReportId>

/** Where a value comes from: the signed and verified statements, the server, which may lie, or the members' devices. */
export const ReportSource = z.enum(['signed', 'server', 'device'])
export type ReportSource = z.infer<typeof ReportSource>

/** How a value is displayed: a user or vault by its name, a "status" as a `ComplianceStatus`. */
const ReportColumnKind = z.enum([
  'text',
  'user',
  'vault',
  'time',
  'days',
  'count',
  'bytes',
  'percent',
  'bool',
  'status',
])
export type ReportColumnKind = z.infer<typeof ReportColumnKind>

export const ComplianceStatus = z.enum([
  'compliant',
  'behind',
  'withheld',
  'stale',
  'nonCompliant',
  'noE1',
  'splitView',
  'overruled',
])
export type ComplianceStatus = z.infer<typeof ComplianceStatus>

export const ReportColumn = z.object({ key: z.string(), source: ReportSource, kind: ReportColumnKind })
export type ReportColumn = z.infer<typeof ReportColumn>

export const ReportCell = z.union([z.string(), z.number(), z.boolean()]).nullable()
export type ReportCell = z.infer<typeof ReportCell>

/** A note above the table. The window translates its code. */
export const ReportNote = z.object({
  code: z.string(),
  args: z.record(z.string(), z.union([z.string(), z.number()])),
})
export type ReportNote = z.infer<typeof ReportNote>

export const TeamReport = z.object({
  id: ReportId,
  teamId: z.string(),
  generatedAt: z.int(),
  columns: z.array(ReportColumn),
  /** `highlight` marks rows that need attention. */
  rows: z.array(z.object({ cells: z.record(z.string(), ReportCell), highlight: z.boolean() })),
  notes: z.array(ReportNote),
})
export type TeamReport = z.infer<typeof TeamReport>

function col(key: string, source: ReportSource, kind: ReportColumnKind): ReportColumn {
  return { key, source, kind }
}

export const REPORT_COLUMNS: Readonly<Record<ReportId, readonly ReportColumn[]>> = {
  access: [
    col('vault', 'signed', 'vault'),
    col('user', 'signed', 'user'),
    col('permission', 'signed', 'text'),
    col('expiresAt', 'signed', 'time'),
    col('serverPermission', 'server', 'text'),
    col('matches', 'server', 'bool'),
  ],
  mfa: [
    col('user', 'signed', 'user'),
    col('role', 'signed', 'text'),
    col('totp', 'server', 'bool'),
    col('passkeys', 'server', 'count'),
    col('signInFactor', 'server', 'text'),
    col('required', 'signed', 'text'),
    col('meets', 'server', 'bool'),
  ],
  devices: [
    col('user', 'server', 'user'),
    col('device', 'server', 'text'),
    col('platform', 'server', 'text'),
    col('appVersion', 'server', 'text'),
    col('lastSeenAt', 'server', 'time'),
    col('attestedAt', 'device', 'time'),
    col('stale', 'device', 'bool'),
  ],
  keyAge: [
    col('vault', 'signed', 'vault'),
    col('keyVersion', 'signed', 'count'),
    col('rotatedAt', 'signed', 'time'),
    col('ageDays', 'signed', 'days'),
    col('rotationDue', 'signed', 'bool'),
  ],
  unverified: [
    col('user', 'signed', 'user'),
    col('role', 'signed', 'text'),
    col('confirmedBy', 'signed', 'user'),
    col('verifiedHere', 'device', 'bool'),
  ],
  expiring: [
    col('vault', 'signed', 'vault'),
    col('user', 'signed', 'user'),
    col('permission', 'signed', 'text'),
    col('expiresAt', 'signed', 'time'),
    col('daysLeft', 'signed', 'days'),
    col('pastMax', 'signed', 'bool'),
  ],
  compliance: [
    col('user', 'device', 'user'),
    col('device', 'device', 'text'),
    col('platform', 'device', 'text'),
    col('status', 'device', 'status'),
    col('epoch', 'device', 'count'),
    col('policyMatches', 'device', 'bool'),
    col('pendingUntil', 'signed', 'time'),
    col('gated', 'device', 'text'),
    col('attestedAt', 'device', 'time'),
  ],
  audit: [
    col('epoch', 'signed', 'count'),
    col('signer', 'signed', 'user'),
    col('issuedAt', 'signed', 'time'),
    col('receivedAt', 'server', 'time'),
    col('audited', 'server', 'bool'),
  ],
  history: [
    col('epoch', 'signed', 'count'),
    col('issuedAt', 'signed', 'time'),
    col('signer', 'signed', 'user'),
    col('role', 'signed', 'text'),
    col('kind', 'signed', 'text'),
    col('summary', 'signed', 'text'),
  ],
  headroom: [
    col('metric', 'server', 'text'),
    col('used', 'server', 'count'),
    col('cap', 'server', 'count'),
    col('percent', 'server', 'percent'),
    col('by', 'server', 'user'),
  ],
  lockouts: [
    col('user', 'server', 'user'),
    col('device', 'server', 'text'),
    col('reason', 'signed', 'text'),
    col('key', 'signed', 'text'),
    col('effectiveAt', 'signed', 'time'),
    col('signer', 'signed', 'user'),
  ],
  keyProblems: [
    col('kind', 'device', 'text'),
    col('vault', 'device', 'vault'),
    col('k', 'device', 'count'),
    col('sender', 'device', 'user'),
    col('reportedBy', 'device', 'user'),
    col('device', 'device', 'text'),
    col('at', 'device', 'time'),
  ],
}
