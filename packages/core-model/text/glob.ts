/**
 * Whether a glob matches the whole text: "*" matches any number of characters, "?" one. Takes at most the product of
 * the two lengths, while a regular expression made from an untrusted glob could take minutes.
 */
export function globMatches(glob: string, text: string): boolean {
  let g = 0
  let t = 0
  let star = -1
  let restart = 0
  while (t < text.length) {
    if (glob[g] === '*') {
      star = g++
      restart = t
    } else if (g < glob.length && (glob[g] === '?' || glob[g] === text[t])) {
      g++
      t++
    } else if (star >= 0) {
      // Let the last star match one more character. Earlier stars never need to change.
      g = star + 1
      t = ++restart
    } else {
      return false
    }
  }
  while (glob[g] === '*') g++
  return g === glob.length
}
