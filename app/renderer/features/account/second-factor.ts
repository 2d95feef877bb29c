/** What is typed into a code field: the six digits of an authenticator app, or one of the recovery codes. */
export function secondFactorOf(typed: string): { totp?: string; recoveryCode?: string } {
  const code = typed.replaceAll(/\s/g, '')
  if (code === '') return {}
  return /^\d{6}$/.test(code) ? { totp: code } : { recoveryCode: code }
}
