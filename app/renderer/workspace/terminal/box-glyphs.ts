/** In device pixels from the top left corner of the cell. */
export type Rectangle = [left: number, top: number, right: number, bottom: number]

export interface Cell {
  width: number
  height: number
  /** The width of a light line. */
  stroke: number
}

type Band = [from: number, to: number]

const NONE = 0
const HEAVY = 2
const DOUBLE = 3

/** Each character with its arms up, right, down and left: 1 is light, 2 heavy, 3 double. */
const LINES = `
  ─0101 ━0202 │1010 ┃2020 ╴0001 ╵1000 ╶0100 ╷0010 ╸0002 ╹2000 ╺0200 ╻0020 ╼0201 ╽1020 ╾0102 ╿2010
  ┌0110 ┍0210 ┎0120 ┏0220 ┐0011 ┑0012 ┒0021 ┓0022 └1100 ┕1200 ┖2100 ┗2200 ┘1001 ┙1002 ┚2001 ┛2002
  ├1110 ┝1210 ┞2110 ┟1120 ┠2120 ┡2210 ┢1220 ┣2220 ┤1011 ┥1012 ┦2011 ┧1021 ┨2021 ┩2012 ┪1022 ┫2022
  ┬0111 ┭0112 ┮0211 ┯0212 ┰0121 ┱0122 ┲0221 ┳0222 ┴1101 ┵1102 ┶1201 ┷1202 ┸2101 ┹2102 ┺2201 ┻2202
  ┼1111 ┽1112 ┾1211 ┿1212 ╀2111 ╁1121 ╂2121 ╃2112 ╄2211 ╅1122 ╆1221 ╇2212 ╈1222 ╉2122 ╊2221 ╋2222
  ═0303 ║3030 ╒0310 ╓0130 ╔0330 ╕0013 ╖0031 ╗0033 ╘1300 ╙3100 ╚3300 ╛1003 ╜3001 ╝3003
  ╞1310 ╟3130 ╠3330 ╡1013 ╢3031 ╣3033 ╤0313 ╥0131 ╦0333 ╧1303 ╨3101 ╩3303 ╪1313 ╫3131 ╬3333`

/** Each character with its rectangles: left, top, right and bottom in eighths of the cell. */
const BLOCKS = `
  ▁0788 ▂0688 ▃0588 ▄0488 ▅0388 ▆0288 ▇0188 █0088 ▀0084 ▔0081 ░0088 ▒0088 ▓0088
  ▏0018 ▎0028 ▍0038 ▌0048 ▋0058 ▊0068 ▉0078 ▐4088 ▕7088
  ▖0448 ▗4488 ▘0044 ▝4084 ▙0044,0488 ▛0084,0448 ▜0084,4488 ▟4084,0488 ▚0044,4488 ▞4084,0448`

const tableOf = (text: string) => new Map(text.match(/\S+/g)!.map((entry) => [entry.charAt(0), entry.slice(1)]))
const ARMS = tableOf(LINES)
const EIGHTHS = tableOf(BLOCKS)
const OPACITY: Record<string, number> = { '░': 0.25, '▒': 0.5, '▓': 0.75 }
/** The two sides of a box that each rounded corner connects. */
const ROUND: Record<string, ['top' | 'bottom', 'left' | 'right']> = {
  '╭': ['top', 'left'],
  '╮': ['top', 'right'],
  '╯': ['bottom', 'right'],
  '╰': ['bottom', 'left'],
}

/** Dashed and diagonal lines are drawn by the font. */
export const BOX_CHARACTERS = [...ARMS.keys(), ...EIGHTHS.keys(), ...Object.keys(ROUND)].join('')

/** Whether several of these side by side look the same as a single wide one. */
export const isStretchable = (character: string): boolean => '─━═▁▂▃▄▅▆▇█▀▔░▒▓'.includes(character)

export function rectanglesOf(character: string, { width, height, stroke }: Cell): Rectangle[] {
  const eighths = EIGHTHS.get(character)
  if (eighths) {
    return eighths.split(',').map((digits) => {
      const edge = (at: number, size: number) => Math.round((Number(digits[at]) * size) / 8)
      return [edge(0, width), edge(1, height), edge(2, width), edge(3, height)]
    })
  }
  const [up = NONE, right = NONE, down = NONE, left = NONE] = Array.from(ARMS.get(character) ?? '', Number)
  return [
    ...lineAcross([left, right], [up, down], width, height, stroke),
    ...lineAcross([up, down], [left, right], height, width, stroke).map(([a, b, c, d]): Rectangle => [b, a, d, c]),
  ]
}

/** The style of an element that draws the character in the text's colour, `left` pixels from the start of its row. */
export function glyphStyle(character: string, left: number, cell: Cell, pixelRatio: number): string {
  const px = (pixels: number) => `${pixels / pixelRatio}px`
  const place = ([x, y, right, bottom]: Rectangle) =>
    `left:${px(left + x)};top:${px(y)};width:${px(right - x)};height:${px(bottom - y)}`
  const { width, height, stroke } = cell

  if (character in ROUND) {
    const [level, side] = ROUND[character]!
    const [x, y] = [middleOf(width, stroke), middleOf(height, stroke)]
    const [from, to]: Band = side === 'left' ? [x, width] : [0, x + stroke]
    const [top, bottom]: Band = level === 'top' ? [y, height] : [0, y + stroke]
    const borders = [level, side].map((edge) => `border-${edge}:${px(stroke)} solid`).join(';')
    return `${place([from, top, to, bottom])};${borders};border-${level}-${side}-radius:${px(to - from)}`
  }

  const layers = rectanglesOf(character, cell).map(
    ([x, y, right, bottom]) =>
      `linear-gradient(currentColor 0 0) ${px(x)} ${px(y)}/${px(right - x)} ${px(bottom - y)} no-repeat`,
  )
  return `${place([0, 0, width, height])};background:${layers.join()};opacity:${OPACITY[character] ?? 1}`
}

/**
 * The left and right arms, each extended into the line that crosses it. The vertical ones are computed by swapping the
 * axes.
 */
function lineAcross(arms: number[], crossing: number[], length: number, breadth: number, stroke: number): Rectangle[] {
  const edges = crossing.flatMap((weight) => bandsOf(weight, length, stroke).flat())
  const middle = middleOf(length, stroke)
  const [near, far] = [Math.min(middle, ...edges), Math.max(middle + stroke, ...edges)]
  const isJunction = arms.includes(NONE) && crossing.every((weight) => weight === DOUBLE)

  return arms.flatMap((weight, end) =>
    bandsOf(weight, breadth, stroke).map(([top, bottom], side): Rectangle => {
      // The gap of a double line stays open: a line that meets it ends at its first stroke.
      const stopsShort = weight === DOUBLE ? crossing[side] === DOUBLE : isJunction
      if (end === 0) return [0, top, stopsShort ? near + stroke : far, bottom]
      return [stopsShort ? far - stroke : near, top, length, bottom]
    }),
  )
}

function bandsOf(weight: number, size: number, stroke: number): Band[] {
  const middle = middleOf(size, stroke)
  const band = (from: number, strokes = 1): Band => [from, from + strokes * stroke]
  if (weight === DOUBLE) return [band(middle - stroke), band(middle + stroke)]
  if (weight === HEAVY) return [band(middle - Math.floor(stroke / 2), 2)]
  return weight === NONE ? [] : [band(middle)]
}

const middleOf = (size: number, stroke: number): number => Math.floor((size - stroke) / 2)
