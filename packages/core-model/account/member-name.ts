interface Member {
  userId: string
  name: string
  email: string
}

/**
 * What a member is called; the list may be that of several teams. Anybody can choose their name, so where two members
 * have the same one, or one that looks like it, the address tells them apart.
 */
export function memberName(members: readonly Member[], userId: string): string | undefined {
  const member = members.find((candidate) => candidate.userId === userId)
  if (!member) return undefined
  const looks = looksOf(member.name)
  const isAlone = members.every((other) => other.userId === userId || looksOf(other.name) !== looks)
  return isAlone && member.name ? member.name : nameWithAddress(member)
}

export const nameWithAddress = ({ name, email }: Pick<Member, 'name' | 'email'>): string =>
  name && email ? `${name} (${email})` : name || email

/** Cyrillic and Greek letters that look like Latin ones, and the Latin ones. Taking too many for alike does no harm. */
const FOREIGN = 'авекмнорстухіјѕԁӏαβεικνορτυχ'
const LATIN = 'abekmhopctyxljsdlabelkvoptyx'

/** The same for names that look the same. */
const looksOf = (name: string): string =>
  name
    .normalize('NFKD')
    .toLowerCase()
    .replaceAll(/[^\p{L}\p{N}]/gu, '')
    .replaceAll(/[i1]/g, 'l')
    .replaceAll('0', 'o')
    .replaceAll(/[\u0370-\u052f]/g, (letter) => LATIN[FOREIGN.indexOf(letter)] ?? letter)
