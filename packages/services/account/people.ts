import { memberName } from '#core-model/account/member-name'
import type { TeamView } from '#contract/api/teams'
import type { AccountService } from './account.ts'

const NAMES_TTL_MS = 60_000

export interface People {
  /** The id of the signed-in user. */
  me(): Promise<string | null>
  /** The name of a member of one of the user's teams. */
  name(userId: string): Promise<string | null>
}

/** Names are only displayed as additional information, so one that cannot be read is not an error. */
export function accountPeople(account: () => AccountService, clock: () => number = Date.now): People {
  let cache: { at: number; members: TeamView['members'] } | undefined
  return {
    me: async () => (await account().status().catch(nothing))?.user?.id ?? null,
    async name(userId) {
      if (!cache || clock() - cache.at >= NAMES_TTL_MS) {
        const teams = (await account()['teams.list']().catch(nothing)) ?? []
        cache = { at: clock(), members: teams.flatMap((team) => team.members) }
      }
      return memberName(cache.members, userId) ?? null
    },
  }
}

function nothing(): undefined {}
