import type { ReportCell, ReportNote, TeamReport } from '#core-model/account/team-reports'
import type { TeamChainStatus, TeamReportData } from '#contract/api/team-chain'
import type { PolicyAttestation } from '#crypto/statements/attestation'
import type { TeamStatementV3 } from '#crypto/statements/statement-v3'
import type { ComplianceCriteria } from '../../team-trust/compliance.ts'
import type { ChainDigest } from './chain.ts'

/** The data for the reports. Signed and verified, except for what the server and the devices report. */
export interface ReportFacts {
  now: number
  /** This account. */
  userId: string
  head: TeamStatementV3
  chain: ChainDigest
  /** Members whose safety number the person has compared. */
  verified: ReadonlySet<string>
  /** When the next pending relaxation takes effect on this device. */
  pendingUntil: number | null
  criteria: ComplianceCriteria
  server: TeamReportData
  status: TeamChainStatus
  /** The newest attestation of each device, by `deviceKey`. */
  attestations: ReadonlyMap<string, PolicyAttestation>
  /** The server's list of devices, by `deviceKey`. */
  devices: ReadonlyMap<string, TeamReportData['devices'][number]>
}

export interface ReportContent {
  rows: TeamReport['rows']
  notes?: ReportNote[]
}

export const deviceKey = ({ userId, deviceId }: { userId: string; deviceId: string }): string => `${userId}:${deviceId}`

export const row = (cells: Record<string, ReportCell>, highlight: boolean): TeamReport['rows'][number] => ({
  cells,
  highlight,
})

/** The name that the person gave the device. */
export const deviceName = ({ devices }: ReportFacts, device: { userId: string; deviceId: string }): string =>
  devices.get(deviceKey(device))?.name ?? device.deviceId
