/** The team's name in characters that every file system accepts. */
export function fileNameOf(teamName: string): string {
  const name = teamName.replaceAll(/[^\w.-]+/g, '-')
  return /[a-z\d]/i.test(name) ? name : 'team'
}
