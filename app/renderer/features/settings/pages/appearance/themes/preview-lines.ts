import type { ColorField } from '../../../../../theme/theme-colours.ts'

/** Plain text, text in a field's colour, or parts on a background of that colour. */
export type Part = string | [field: ColorField, content: string | Part[]]

/** Groups of lines in which every field shows at least once. The lines of a group may stand side by side. */
// oxfmt-ignore
export const PREVIEW_LINES: Part[][][] = [
  [[['brightGreen', 'velmarch@web'], ['foreground', ':'], ['brightBlue', '~/src'], ['foreground', '$ ls --color']]],
  [[
    ['blue', 'app/'], ' ', ['green', 'run.sh'], ' ', ['cyan', 'docs'], ' ', ['magenta', 'logo.png'], ' ',
    ['red', 'a.tgz'], ' ', ['black', [' ', ['yellow', 'pipe'], ' ']], ' ', ['white', 'README'],
  ]],
  [
    [['foreground', '$ '], ['brightWhite', 'git diff'], ['brightBlack', '  # app.conf']],
    [['red', '-port: 22']],
    [['green', '+port: 2222']],
  ],
  [
    [
      ['brightBlack', '12:04 '], ['brightBlue', 'INFO'], ['foreground', ' up '], ['brightCyan', '10.0.0.5'],
      ['foreground', ' '], ['brightMagenta', 'DEBUG'], ['foreground', ' ok'],
    ],
    [
      ['brightBlack', '12:04 '], ['brightYellow', 'WARN'], ['foreground', ' retry 2/3 '], ['brightRed', 'ERROR'],
      ['foreground', ' reset'],
    ],
  ],
  [[
    ['foreground', '$ '], ['selectionBackground', [['selectionForeground', 'deploy']]], ['foreground', ' --no'],
    ['cursor', [['cursorAccent', 'w']]],
  ]],
]

export const BOX_FIELDS: readonly ColorField[] = ['background', 'black', 'selectionBackground', 'cursor']
