import { useAccountStatus } from '../../../state/queries.ts'

/** Whether the account's server can send mail. An older one does not say, and may. */
export const useServerMail = (): boolean => useAccountStatus().data?.user?.canVerifyEmail !== false
