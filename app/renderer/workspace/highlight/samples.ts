/*
 * Builds what the theme settings preview: example lines per rule set, the palette as it is drawn,
 * and a small terminal picture made of a prompt and one line of output. The palette and the prompt
 * take their colours from `drawnColor`, while the output line goes through the real highlighting
 * engine with the same theme and contrast.
 */
import { THEME_COLOURS, ensureContrast } from '#core-model/appearance/colours'
import type { ColorField, ThemeDraft } from '../../theme/theme-colours.ts'
import type { HighlightConfig } from './config.ts'
import { type HighlightSegment, type RuleSetId, highlightSegments } from './engine.ts'
import { themeColor } from './roles.ts'

export const THEME_SAMPLE_OUTPUT = 'ERROR 10.0.0.5 refused /var/log/'

/** Sample lines for each rule set, for the settings. */
export const HIGHLIGHT_SAMPLES: Record<RuleSetId, readonly string[]> = {
  listing: ['drwxr-xr-x 2 root root 4096 Apr 15 19:36 nginx', '-rwxr-xr-x 1 deploy www  12K Oct  7 08:02 run.sh'],
  diff: ['@@ -4,2 +4,2 @@', '-port: 22', '+port: 2222'],
  http: ['"GET /health HTTP/1.1" 200 12', '"POST /login HTTP/1.1" 503 0'],
  links: ['https://example.com/docs  ops@example.com'],
  addresses: ['10.0.0.5  fe80::1  00:15:5d:0a:1b:2c'],
  ids: ['commit 9fceb02d  0x7ffe'],
  dates: ['2026-10-07 19:36:01  Apr 15 19:36'],
  levels: ['ERROR disk full', 'WARN retry 2/3  OK', 'Active: active (running)'],
  data: ['"name": "web-01",', 'replicas: 3'],
  paths: ['/var/log/nginx/  ~/src/app.conf'],
  numbers: ['3.4G used, 85% of 4.0G'],
  strings: ['echo "hello world"'],
  options: ['  -v, --verbose   TERM=xterm'],
}

export interface SampleLook {
  highlight: HighlightConfig
  boldIsBright: boolean
  minContrast?: number
}

/** The ANSI colours as a terminal shows them. */
export function themePalette(theme: ThemeDraft, minContrast = 1): { normal: string[]; bright: string[] } {
  // The split relies on the order of `THEME_COLOURS`: the first eight fields are the normal
  // colours, the rest the bright ones.
  const colours = THEME_COLOURS.map((field) => drawnColor(theme, field, minContrast))
  return { normal: colours.slice(0, 8), bright: colours.slice(8) }
}

/** A prompt with a command, and a line of output. */
export function themeSample(theme: ThemeDraft, { highlight, boldIsBright, minContrast = 1 }: SampleLook) {
  const piece = (text: string, field: ColorField = 'foreground') => ({
    text,
    color: drawnColor(theme, field, minContrast),
  })
  const prompt: HighlightSegment[] = [
    piece('web', 'green'),
    piece(':'),
    piece('~', 'blue'),
    piece('$ ls '),
    { ...piece('app/', boldIsBright ? 'brightBlue' : 'blue'), bold: true },
    piece(' '),
    piece('run.sh', 'green'),
  ]
  // The engine takes a list of lines and answers per line, so the single line is wrapped and the
  // result flattened.
  const output = highlightSegments([THEME_SAMPLE_OUTPUT], highlight, theme, minContrast).flat()
  // The order of the spreads matters: `piece` supplies the plain foreground, and a colour the
  // segment brings itself replaces it.
  return [prompt, output.map((segment): HighlightSegment => ({ ...piece(segment.text), ...segment }))]
}

/**
 * Contrast is measured against the theme's own background, so an edited background can change
 * every drawn colour.
 */
const drawnColor = (theme: ThemeDraft, field: ColorField, minContrast: number): string =>
  ensureContrast(themeColor(theme, field), themeColor(theme, 'background'), minContrast)
