/** What joins a team: the end of an invite link, or the bare token. */
export function inviteToken(pasted: string): string {
  const text = pasted.trim()
  return /\/invite\/([^/?#\s]+)/.exec(text)?.[1] ?? text
}
