/*
 * Draws a mock terminal screen from a fixed table of coloured parts, using the colours of the
 * theme passed in, and reports which colour field a click landed on. Each part becomes a span that
 * carries its field, so the same recursive walk handles colouring, highlighting and picking. Below
 * the table comes a sample that is run through the highlight engine with the current settings, so
 * it follows both the theme and those settings. The component keeps no state of its own: the
 * caller owns the highlighted field and receives each pick.
 */
import type { MouseEvent, ReactNode } from 'react'
import { useTranslation } from 'react-i18next'
import { cn } from '../../../../kit/cn.ts'
import { useSettings } from '../../../../state/settings.ts'
import { type ColorField, type ThemeDraft, effectiveColor } from '../../../../theme/theme-colours.ts'
import { highlightConfig, minimumContrast } from '../../../../workspace/highlight/config.ts'
import { highlightSegments } from '../../../../workspace/highlight/engine.ts'
import { THEME_SAMPLE_OUTPUT } from '../../../../workspace/highlight/samples.ts'
import { Segments } from '../../../../workspace/highlight/Segments.tsx'

/** Plain text, text in a field's colour, or parts on a background of that colour. */
type Part = string | [field: ColorField, content: string | Part[]]

/** Groups of lines in which every field shows at least once. The lines of a group may stand side by side. */
// oxfmt-ignore
const PREVIEW_LINES: Part[][][] = [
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

/**
 * The fields that the preview shows as a filled area and not as the colour of letters. Keep this
 * in step with the table above: `background` is the container, and the other three are the parts
 * whose content is an array.
 */
const BOX_FIELDS: readonly ColorField[] = ['background', 'black', 'selectionBackground', 'cursor']

interface ThemePreviewProps {
  values: ThemeDraft
  /** The field to highlight in the preview. */
  highlight?: ColorField
  onPick?: (field: ColorField) => void
}

const OUTLINED = 'outline outline-primary'
const DIMMED = 'opacity-35'

export function ThemePreview({ values, highlight, onPick }: ThemePreviewProps) {
  const { t } = useTranslation('settings')
  const settings = useSettings((state) => state.settings)
  const smart = highlightSegments([THEME_SAMPLE_OUTPUT], highlightConfig(settings), values, minimumContrast(settings))
  // With `red` highlighted, text parts in other colours fade. With `black` they stay, because the
  // filled area would otherwise surround faded text. The sample at the bottom fades for either
  // one.
  const dimsText = highlight !== undefined && !BOX_FIELDS.includes(highlight)

  const pick = (field: ColorField) => (event: MouseEvent) => {
    // Parts nest, and the container picks `background`. Without this, a click on "pipe" would
    // report `yellow`, then `black`, then `background`, and the last would win.
    event.stopPropagation()
    onPick?.(field)
  }

  // Passed directly to `map`, so the second parameter has to stay the index, which serves as the
  // key.
  function draw(part: Part, key: number): ReactNode {
    if (typeof part === 'string') return part
    const [field, content] = part
    // A string sets the text colour and ends the recursion; an array sets the background and draws
    // its own parts inside.
    const isText = typeof content === 'string'
    return (
      <span
        key={key}
        onClick={pick(field)}
        style={{ [isText ? 'color' : 'backgroundColor']: effectiveColor(field, values) }}
        className={cn(
          field === highlight ? OUTLINED : isText && dimsText && DIMMED,
          field === 'brightWhite' && 'font-bold',
        )}
      >
        {isText ? content : content.map(draw)}
      </span>
    )
  }

  // Clicks on gaps or on the sample at the bottom have no handler on the way up, so they count as
  // `background`.
  return (
    <div
      role="img"
      aria-label={t('customThemes.previewLabel')}
      onClick={pick('background')}
      style={{ backgroundColor: effectiveColor('background', values), color: effectiveColor('foreground', values) }}
      className={cn(
        'overflow-hidden rounded-lg border p-2.5 font-mono text-xs/4.5 whitespace-pre',
        onPick && 'cursor-pointer',
        highlight === 'background' && `${OUTLINED} -outline-offset-2`,
      )}
    >
      {PREVIEW_LINES.map((group, index) => (
        <div key={index} className="flex-wrap gap-x-4 @max-3xl:flex">
          {group.map((line, at) => (
            <div key={at}>{line.map(draw)}</div>
          ))}
        </div>
      ))}
      <div title={t('customThemes.previewSmart')} className={cn(highlight && DIMMED)}>
        <Segments lines={smart} />
      </div>
    </div>
  )
}
