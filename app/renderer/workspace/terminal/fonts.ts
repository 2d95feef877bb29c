import type { License } from '../theme-definitions.ts'

interface Font {
  id: string
  name: string
  cssFamily: string
  license: License
}

/** The fonts that come with the application; widget.ts brings their faces. */
export const FONTS: readonly Font[] = [
  {
    id: 'jetbrains-mono',
    name: 'JetBrains Mono',
    cssFamily: "'JetBrains Mono', monospace",
    license: { spdxId: 'OFL-1.1', source: 'JetBrains Mono', url: 'https://github.com/JetBrains/JetBrainsMono' },
  },
]

/** Any other name is taken for a font of this computer. */
export function cssFontFamily(name: string): string {
  const shipped = FONTS.find((font) => font.name === name || font.id === name)
  // The widget writes it into a style sheet, and a shared host may name any font: nothing may end the quotes.
  return shipped?.cssFamily ?? `'${name.replace(/['\\\n\r\f]/g, '')}', 'Cascadia Mono', Consolas, monospace`
}
