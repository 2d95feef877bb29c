/**
 * Whether a glob covers the whole text: "*" stands for any run of characters, "?" for one. A regular expression made
 * from a foreign glob could take minutes; this takes at most the product of the two lengths.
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
      // Let the last star take one character more; what earlier ones took never needs to change.
      g = star + 1
      t = ++restart
    } else {
      return false
    }
  }
  while (glob[g] === '*') g++
  return g === glob.length
}
