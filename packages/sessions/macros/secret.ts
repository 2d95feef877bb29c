import type { MacroFailure } from '#contract/ipc/views/fleet'
import type { RecordOf } from '#store/types'
import type { SessionDeps } from '../connect/ports.ts'
import type { SecretScope } from '../session/secret-scope.ts'

export type SecretKind = NonNullable<MacroFailure['kind']>
/** `account` is the one that the secret belongs to; null for the passphrase of a key. */
export type FoundSecret =
  | { secret: string; account: string | null }
  | { refusal: Pick<MacroFailure, 'code' | 'reason'> }

/** Finds the secret with exactly this label in the vault, if `scope` allows the session to use it. */
export async function lookupMacroSecret(
  entities: SessionDeps['entities'],
  vaultId: string,
  kind: SecretKind,
  name: string,
  scope: SecretScope | null,
): Promise<FoundSecret> {
  const [found, ...others] = (await entities.list(kind, vaultId)).filter(({ label }) => label === name)
  if (!found) return unavailable('missing')
  if (others.length > 0) return unavailable('ambiguous')
  if (!scope?.[`${kind}Ids`].includes(found.id)) return { refusal: { code: 'secret-not-for-this-session' } }
  const secret = secretOf(found)
  if (!secret) return unavailable('empty')
  // A Ctrl-C in it would end the prompt, and the shell would display the rest.
  return /\p{Cc}/u.test(secret) ? unavailable('line-break') : { secret, account: accountOf(found, scope) }
}

function secretOf(record: RecordOf<SecretKind>): string | null | undefined {
  switch (record.type) {
    case 'identity':
      return record.password
    case 'key':
      return record.passphrase
    case 'host':
      return record.config.password
  }
}

function accountOf(record: RecordOf<SecretKind>, { accounts }: SecretScope): string | null {
  if (record.type === 'key') return null
  return (record.type === 'identity' ? record.username : accounts.get(record.id)) ?? ''
}

function unavailable(reason: MacroFailure['reason']): FoundSecret {
  return { refusal: { code: 'secret-unavailable', reason } }
}
