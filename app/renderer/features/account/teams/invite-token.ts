/** The token from an invite link, or the token itself if that was pasted. */
export function inviteToken(pasted: string): string {
  const text = pasted.trim()
  return /\/invite\/([^/?#\s]+)/.exec(text)?.[1] ?? text
}
