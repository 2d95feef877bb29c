import type { DigestFrequency, TeamDigestView } from '#contract/api/teams'
import { audit } from '../audit.ts'
import type { ServerContext, ServerRequest } from '../handler.ts'

export function getDigest(
  { database }: ServerContext,
  { params }: Pick<ServerRequest<'teams.digest.get'>, 'params'>,
): TeamDigestView {
  return database.get<{ frequency: DigestFrequency; lastSentAt: number | null }>(
    'SELECT digest_frequency AS frequency, digest_sent_at AS lastSentAt FROM teams WHERE id = ?',
    params.id,
  )!
}

export function setDigest(
  context: ServerContext,
  { params, body: { frequency }, session }: ServerRequest<'teams.digest.put'>,
): TeamDigestView {
  context.database.run('UPDATE teams SET digest_frequency = ? WHERE id = ?', frequency, params.id)
  audit(context, params.id, { type: 'team.digest.updated', actorId: session.userId, meta: { frequency } })
  return getDigest(context, { params })
}
