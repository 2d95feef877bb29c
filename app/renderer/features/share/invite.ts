const INVITE = /^https?:\/\/[^\s#]+\/share\/[^\s#/]+#[\w-]+\.[\da-f-]{36}$/i

/** Whether a text may be an invite link. The main process reads it in full. */
export const looksLikeInvite = (text: string): boolean => INVITE.test(text.trim())

/** Enough of a user id to compare it by. */
export const userIdFingerprint = (userId: string): string => userId.replaceAll('-', '').slice(-8)
