/** For a file about a team: its name in characters that every file system takes. */
export function fileNameOf(teamName: string): string {
  const name = teamName.replaceAll(/[^\w.-]+/g, '-')
  return /[a-z\d]/i.test(name) ? name : 'team'
}
