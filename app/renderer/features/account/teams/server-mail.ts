import { useAccountStatus } from '../../../state/queries.ts'

/** Whether the account's server can send mail. Older servers do not say, and count as able to. */
export const useServerMail = (): boolean => useAccountStatus().data?.user?.canVerifyEmail !== false
