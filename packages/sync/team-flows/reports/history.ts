/*
 * Builds audit, history and headroom rows from facts gathered beforehand. The first two walk
 * `chain.steps`, so their rows follow the verified chain and not the server's list; the third sets
 * the reported sizes against their limits. The second argument of `row` decides what is
 * highlighted.
 */
import type { ReportNote } from '#core-model/account/team-reports'
import type { TeamCapUse } from '#contract/api/team-chain'
import { indexBy } from '#crypto/checker/compare'
import { type ReportContent, type ReportFacts, row } from './facts.ts'

const NEARLY_FULL_PERCENT = 90

/** Whether the server's audit log has every signed change. */
export function auditReport({ chain, server }: ReportFacts): ReportContent {
  // A step without an entry gets `receivedAt` null and is highlighted, while a server entry
  // without a step adds no row.
  const noted = indexBy(server.statements, ({ epoch }) => String(epoch))
  const rows = chain.steps.map(({ epoch, signer, issuedAt }) => {
    const entry = noted.get(String(epoch))
    const audited = entry !== undefined
    return row({ epoch, signer, issuedAt, receivedAt: entry?.receivedAt ?? null, audited }, !audited)
  })
  return { rows }
}

export function historyReport({ chain, server: { historyPrunedBefore: at } }: ReportFacts): ReportContent {
  // `isByOwner` only affects the highlight, so it is kept out of the cells. A relaxation is
  // highlighted even if the owner signed it.
  const rows = chain.steps.map(({ isByOwner, ...cells }) => row(cells, cells.kind === 'relaxation' || !isByOwner))
  return { rows, notes: at === null ? [] : [{ code: 'historyPrunedBefore', args: { at } }] }
}

/** How much of the size limits the team uses, and which signers use it. */
export function headroomReport({ status, head, userId }: ReportFacts): ReportContent {
  const { bodyBytes, signingCap, reserveBytes, tail, band, signers } = status
  const metric = (name: string, used: number, cap: number, by: string | null = null) => {
    // Rounds down: 899 of 1000 gives 89 and stays plain, 900 gives 90 and is highlighted. The
    // check for a cap of 0 avoids NaN or Infinity.
    const percent = cap === 0 ? 0 : Math.floor((used * 100) / cap)
    return row({ metric: name, used, cap, percent, by }, percent >= NEARLY_FULL_PERCENT)
  }
  const usesOf = (name: string, use: TeamCapUse) => [
    metric(`${name}.statements`, use.statements, use.maxStatements),
    metric(`${name}.patchBytes`, use.patchBytes, use.maxPatchBytes),
    metric(`${name}.rebuiltBytes`, use.rebuiltBytes, use.maxRebuiltBytes),
  ]
  // Undefined if there are no signers. If several are equal, the first one listed wins.
  const busiest = signers.toSorted((a, b) => b.tailStatements - a.tailStatements)[0]
  const notes: ReportNote[] = []
  if (head.ownerId === userId && busiest && busiest.tailStatements > 0) {
    const args = { userId: busiest.userId, statements: busiest.tailStatements, of: tail.statements }
    notes.push({ code: 'tailFilledBy', args })
  }
  return {
    rows: [
      metric('size', bodyBytes, signingCap),
      metric('reserve', bodyBytes, signingCap - reserveBytes),
      ...usesOf('tail', tail),
      ...usesOf('band', band),
      ...signers.map((signer) => metric('grown', signer.grownBytes, signingCap, signer.userId)),
    ],
    notes,
  }
}
