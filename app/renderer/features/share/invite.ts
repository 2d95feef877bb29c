const INVITE = /^https?:\/\/[^\s#]+\/share\/[^\s#/]+#[\w-]+\.[\da-f-]{36}$/i

/** Whether a text may be an invite link. The main process validates it. */
export const looksLikeInvite = (text: string): boolean => INVITE.test(text.trim())

/** The end of a user id, which is enough to compare. */
export const userIdFingerprint = (userId: string): string => userId.replaceAll('-', '').slice(-8)
