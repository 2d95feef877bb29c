/*
 * Reports on the team's devices by joining the server's device list with the attestations, both
 * under the same device key. One report shows how fresh each attestation is, one judges each
 * device against the criteria, and one lists the key problems that devices have reported. Only the
 * compliance report sorts its rows and adds notes.
 */
import type { ComplianceStatus, ReportNote } from '#core-model/account/team-reports'
import { complianceStatus, isStale } from '../../team-trust/compliance.ts'
import { deviceKey, deviceName, type ReportContent, type ReportFacts, row } from './facts.ts'

/** Listed first, because they suggest that somebody is being deceived. */
const ALARMS = ['splitView', 'withheld', 'overruled'] as const satisfies ComplianceStatus[]

export function devicesReport({ server, attestations, now }: ReportFacts): ReportContent {
  const rows = server.devices.map((device) => {
    const { userId, name, platform, appVersion, lastSeenAt } = device
    const attestation = attestations.get(deviceKey(device))
    // Without an attestation this is null and not false, and the row is not flagged.
    const stale = attestation ? isStale(attestation, now) : null
    return row(
      { user: userId, device: name, platform, appVersion, lastSeenAt, attestedAt: attestation?.at ?? null, stale },
      stale === true,
    )
  })
  return { rows }
}

export function complianceReport(facts: ReportFacts): ReportContent {
  const { attestations, devices, criteria, pendingUntil } = facts
  // Takes devices from both sources, so one that has attested is judged even if the server does
  // not list it, and the other way round. A key found in both gives one entry.
  const all = new Map([...devices, ...attestations].map(([key, { userId, deviceId }]) => [key, { userId, deviceId }]))
  const judged = [...all].map(([key, device]) => {
    const attestation = attestations.get(key) ?? null
    const { platform, appVersion = null } = devices.get(key) ?? {}
    const status = complianceStatus(attestation, appVersion, criteria)
    const gated = Object.entries(attestation?.applied ?? {}).filter(([, state]) => state === 'gated')
    const cells = {
      user: device.userId,
      device: deviceName(facts, device),
      platform: attestation?.platform ?? platform ?? null,
      status,
      epoch: attestation?.epoch ?? null,
      policyMatches: attestation && attestation.policyHash === criteria.head.policyHash,
      pendingUntil,
      gated: gated.map(([policy]) => policy).join(', '),
      attestedAt: attestation?.at ?? null,
    }
    return { status, row: row(cells, status !== 'compliant') }
  })
  // Statuses that are no alarm find nothing and end up together under the key undefined.
  const groups = Map.groupBy(judged, ({ status }) => ALARMS.find((alarm) => alarm === status))
  // With the statuses compliant, withheld, splitView the rows come out as splitView, withheld,
  // compliant. Within a group the earlier order stays.
  const ordered = [...ALARMS, undefined].flatMap((group) => groups.get(group) ?? [])
  const notes = ALARMS.flatMap((code): ReportNote[] => {
    const count = groups.get(code)?.length
    // An alarm that no device raised has no group, so it gets no note rather than one with a count
    // of 0.
    return count === undefined ? [] : [{ code, args: { devices: count } }]
  })
  return { rows: ordered.map((entry) => entry.row), notes }
}

export function keyProblemsReport(facts: ReportFacts): ReportContent {
  const rows = [...facts.attestations.values()].flatMap((attestation) => {
    const { userId: reportedBy, at, badEnvelopes = [], keyMissing = [] } = attestation
    const common = { reportedBy, device: deviceName(facts, attestation), at }
    // Each problem gets its own row: two bad envelopes and one missing key make three, and a
    // device without problems makes none.
    return [
      ...badEnvelopes.map(({ vaultId: vault, k, senderId: sender }) =>
        row({ kind: 'badEnvelope', vault, k, sender, ...common }, true),
      ),
      ...keyMissing.map(({ vaultId: vault, k }) =>
        row({ kind: 'keyMissing', vault, k, sender: null, ...common }, true),
      ),
    ]
  })
  return { rows }
}
