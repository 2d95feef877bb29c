/**
 * Turns the fixed choices for an access or a share invitation into end times in milliseconds,
 * counted from a `now` that the caller passes, so nothing here reads the clock.
 */
export const MINUTE_MS = 60_000
export const HOUR_MS = 60 * MINUTE_MS
export const DAY_MS = 24 * HOUR_MS

/** 2100-01-01 UTC: the latest possible expiry time of an access. */
export const ACCESS_END_MAX = Date.UTC(2100, 0, 1)

export const ACCESS_END_CHOICES = ['never', '1d', '7d', '30d', '90d'] as const
export type AccessEndChoice = (typeof ACCESS_END_CHOICES)[number]

export const SHARE_INVITE_CHOICES = ['1h', '24h', '7d'] as const
export type ShareInviteChoice = (typeof SHARE_INVITE_CHOICES)[number]
export const SHARE_INVITE_DEFAULT: ShareInviteChoice = '24h'
const SHARE_INVITE_MS: Record<ShareInviteChoice, number> = { '1h': HOUR_MS, '24h': DAY_MS, '7d': 7 * DAY_MS }

/** An access without an expiry time is always valid. */
export function accessLiveAt(expiresAt: number | null | undefined, now: number): boolean {
  // The comparison is strict: with an end of 5, access holds at 4 and is over at 5.
  return expiresAt === null || expiresAt === undefined || expiresAt > now
}

export function accessEndAt(choice: AccessEndChoice, now: number): number | null {
  // `parseInt` stops at the letter, so `7d` adds 7 days. A choice in hours would be counted as
  // days too.
  return choice === 'never' ? null : now + parseInt(choice, 10) * DAY_MS
}

export const shareInviteHours = (choice: ShareInviteChoice): number => SHARE_INVITE_MS[choice] / HOUR_MS

export function shareInviteEndAt(choice: ShareInviteChoice, now: number): number {
  return now + SHARE_INVITE_MS[choice]
}
