import type { ReportCell, ReportNote, TeamReport } from '#core-model/account/team-reports'
import type { TeamChainStatus, TeamReportData } from '#contract/api/team-chain'
import type { PolicyAttestation } from '#crypto/statements/attestation'
import type { TeamStatementV3 } from '#crypto/statements/statement-v3'
import type { Judge } from '../../team-trust/compliance.ts'
import type { ChainDigest } from './chain.ts'

/** What the reports are made of: signed and verified here, but for what the server and the devices say. */
export interface ReportFacts {
  now: number
  /** This account. */
  userId: string
  head: TeamStatementV3
  chain: ChainDigest
  /** Members whose key the person has compared. */
  verified: ReadonlySet<string>
  /** When the first relaxation that waits takes effect here. */
  pendingUntil: number | null
  judge: Judge
  server: TeamReportData
  status: TeamChainStatus
  /** The newest of each device, by `deviceKey`. */
  attestations: ReadonlyMap<string, PolicyAttestation>
  /** As the server has them, by `deviceKey`. */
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

/** What its person calls a device. */
export const deviceName = ({ devices }: ReportFacts, device: { userId: string; deviceId: string }): string =>
  devices.get(deviceKey(device))?.name ?? device.deviceId
