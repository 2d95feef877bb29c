const WIDE: readonly (readonly [from: number, to: number])[] = [
  [0x1100, 0x115f],
  [0x2e80, 0x303e],
  [0x3041, 0x4dbf],
  [0x4e00, 0xa4cf],
  [0xac00, 0xd7a3],
  [0xf900, 0xfaff],
  [0xfe30, 0xfe4f],
  [0xff00, 0xff60],
  [0xffe0, 0xffe6],
  [0x1f300, 0x1f64f],
  [0x1f680, 0x1f6ff],
  [0x1f900, 0x1faff],
  [0x20000, 0x3fffd],
]

/** Joins the characters before and after it into one. */
export const ZERO_WIDTH_JOINER = 0x200d

/** Matches a character that has no cell of its own, but is added to the cell before it. */
export const ZERO_WIDTH = /^[\p{Mn}\p{Me}\p{Emoji_Modifier}\u200b-\u200d]$/u

/** Whether a code point takes two cells in a terminal. */
export function isWide(codePoint: number): boolean {
  return codePoint >= 0x1100 && WIDE.some(([from, to]) => codePoint >= from && codePoint <= to)
}

/** The number of cells that a text takes in a terminal. */
export function terminalCellWidth(text: string): number {
  let cells = 0
  let isJoined = false
  for (const character of text) {
    const codePoint = character.codePointAt(0)!
    const joinsLastCell: boolean = codePoint >= 0x300 && (isJoined || ZERO_WIDTH.test(character))
    isJoined = joinsLastCell && codePoint === ZERO_WIDTH_JOINER
    if (!joinsLastCell && codePoint >= 0x20 && codePoint !== 0x7f) cells += isWide(codePoint) ? 2 : 1
  }
  return cells
}
