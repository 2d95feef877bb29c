import type { License } from '../theme-definitions.ts'

interface Font {
  id: string
  name: string
  cssFamily: string
  license: License
}

/** The bundled fonts. font-faces.ts loads their faces. */
export const FONTS: readonly Font[] = [
  define('jetbrains-mono', 'JetBrains Mono', 'OFL-1.1', 'https://github.com/JetBrains/JetBrainsMono'),
  define('fira-code', 'Fira Code', 'OFL-1.1', 'https://github.com/tonsky/FiraCode'),
  define('cascadia-code', 'Cascadia Code', 'OFL-1.1', 'https://github.com/microsoft/cascadia-code'),
  define('source-code-pro', 'Source Code Pro', 'OFL-1.1', 'https://github.com/adobe-fonts/source-code-pro'),
  define('hack', 'Hack', 'MIT', 'https://github.com/source-foundry/Hack'),
]

export const shippedFont = (nameOrId: string): Font | undefined =>
  FONTS.find(({ id, name }) => nameOrId === name || nameOrId === id)

/** Any other name is treated as an installed font. */
export function cssFontFamily(name: string): string {
  // The widget writes this into a style sheet, and a shared host may contain any name: it must not end the quotes.
  return shippedFont(name)?.cssFamily ?? `'${name.replace(/['\\\n\r\f]/g, '')}', 'Cascadia Mono', Consolas, monospace`
}

function define(id: string, name: string, spdxId: string, url: string): Font {
  return { id, name, cssFamily: `'${name}', monospace`, license: { spdxId, source: name, url } }
}
