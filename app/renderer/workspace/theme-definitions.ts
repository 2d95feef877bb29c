/*
 * Holds the built-in terminal themes as a constant list, built once when the module loads. Each
 * entry goes through define(), which turns two compact strings of eight colours into the separate
 * fields of a TerminalTheme and adds the licence from the table of sources. The colours are
 * matched to their fields by position alone, so the order in the strings and that of THEME_COLOURS
 * must agree. The compiler cannot check the strings; themes.test.ts checks the format of every
 * colour, the contrast of the cursor, and whether a theme is rightly called dark or light.
 */
import { THEME_COLOURS } from '#core-model/appearance/colours'
import type { TerminalTheme } from '#core-model/settings/settings-records'

/** The origin of a theme's colours or of a font. */
export interface License {
  spdxId: string
  /**
   * For a theme, this is a key of UPSTREAM. Variants of one family share it: all four Catppuccin
   * themes have the source "Catppuccin".
   */
  source: string
  /**
   * Undefined for the two Velmarch themes, so code that shows a link has to cope without one.
   */
  url?: string
}

/**
 * Wraps the colours that a terminal takes with what is known about them as a whole. The kind and
 * the licence stay outside `theme`, so code that passes on only `theme` loses both.
 */
export interface ThemeDefinition {
  /**
   * Themes are looked up by this id, so it must be unique and changing it affects whoever asks for
   * the old one. "velmarch-dark" and "velmarch-light" are also the results of "match-app" for the
   * two schemes.
   */
  id: string
  name: string
  /**
   * Stated by hand, not derived from the colours. The test holds it to the background: a relative
   * luminance above 0.5 means light, anything else dark.
   */
  kind: 'dark' | 'light'
  license: License
  /**
   * The cursor and selection colours may be absent, as in "tokyo-night", which sets neither. The
   * test then takes the foreground for the cursor and the background for its accent.
   */
  theme: TerminalTheme
}

/**
 * The keys double as the type of the `source` parameter of define(), so a misspelt source does not
 * compile, and a new family of themes needs its entry here first. This constant must also stay
 * above THEME_DEFINITIONS: define() is hoisted and can be called from there, but it reads this
 * table at once, and a `const` further down would not be initialized yet.
 */
const UPSTREAM = {
  Velmarch: undefined,
  'Dracula Theme': 'https://draculatheme.com',
  Nord: 'https://www.nordtheme.com',
  Solarized: 'https://ethanschoonover.com/solarized',
  Gruvbox: 'https://github.com/morhetz/gruvbox',
  'Atom One Dark': 'https://github.com/atom/one-dark-syntax',
  'Base16 Monokai, after Wimer Hazenberg': 'https://github.com/chriskempson/base16',
  Catppuccin: 'https://catppuccin.com',
  'Tokyo Night': 'https://github.com/tokyo-night/tokyo-night-vscode-theme',
  'Rosé Pine': 'https://rosepinetheme.com',
  Everforest: 'https://github.com/sainnhe/everforest',
  'GitHub Theme': 'https://github.com/primer/github-vscode-theme',
  'Ayu Colors': 'https://github.com/ayu-theme/ayu-colors',
  'Night Owl': 'https://github.com/sdras/night-owl-vscode-theme',
}

/** In display order. */
export const THEME_DEFINITIONS: readonly ThemeDefinition[] = [
  define('velmarch-dark', 'Velmarch Dark', 'dark', 'Velmarch', {
    background: '#10131a',
    foreground: '#d7dce5',
    cursor: '#7aa5ff',
    cursorAccent: '#10131a',
    selectionBackground: '#2c3a57',
    normal: '#1a1e27 #f0717a #8fd18a #e8c26e #6f9dff #c49bf5 #6cd2d8 #c9ced8',
    bright: '#566076 #ff8f97 #a9e5a3 #f5d68d #94b6ff #d7b8fa #8fe3e8 #f2f4f8',
  }),
  define('velmarch-light', 'Velmarch Light', 'light', 'Velmarch', {
    background: '#f7f8fb',
    foreground: '#262b36',
    cursor: '#2f63d6',
    cursorAccent: '#f7f8fb',
    selectionBackground: '#cddaf5',
    normal: '#262b36 #c8323f #2f8a3b #9a6a00 #2f63d6 #8a45c7 #12808a #c3c8d2',
    bright: '#6b7385 #e0505c #3ea64c #b88414 #4f80ec #a463de #2098a3 #ffffff',
  }),
  define('dracula', 'Dracula', 'dark', 'Dracula Theme', {
    background: '#282a36',
    foreground: '#f8f8f2',
    cursor: '#f8f8f2',
    cursorAccent: '#282a36',
    selectionBackground: '#44475a',
    normal: '#21222c #ff5555 #50fa7b #f1fa8c #bd93f9 #ff79c6 #8be9fd #f8f8f2',
    bright: '#6272a4 #ff6e6e #69ff94 #ffffa5 #d6acff #ff92df #a4ffff #ffffff',
  }),
  define('nord', 'Nord', 'dark', 'Nord', {
    background: '#2e3440',
    foreground: '#d8dee9',
    cursor: '#d8dee9',
    cursorAccent: '#2e3440',
    selectionBackground: '#434c5e',
    normal: '#3b4252 #bf616a #a3be8c #ebcb8b #81a1c1 #b48ead #88c0d0 #e5e9f0',
    bright: '#4c566a #bf616a #a3be8c #ebcb8b #81a1c1 #b48ead #8fbcbb #eceff4',
  }),
  define('solarized-dark', 'Solarized Dark', 'dark', 'Solarized', {
    background: '#002b36',
    foreground: '#839496',
    cursor: '#93a1a1',
    normal: '#073642 #dc322f #859900 #b58900 #268bd2 #d33682 #2aa198 #eee8d5',
    bright: '#002b36 #cb4b16 #586e75 #657b83 #839496 #6c71c4 #93a1a1 #fdf6e3',
  }),
  define('solarized-light', 'Solarized Light', 'light', 'Solarized', {
    background: '#fdf6e3',
    foreground: '#657b83',
    cursor: '#586e75',
    normal: '#073642 #dc322f #859900 #b58900 #268bd2 #d33682 #2aa198 #eee8d5',
    bright: '#002b36 #cb4b16 #586e75 #657b83 #839496 #6c71c4 #93a1a1 #fdf6e3',
  }),
  define('gruvbox-dark', 'Gruvbox Dark', 'dark', 'Gruvbox', {
    background: '#282828',
    foreground: '#ebdbb2',
    cursor: '#ebdbb2',
    normal: '#3c3836 #cc241d #98971a #d79921 #458588 #b16286 #689d6a #a89984',
    bright: '#928374 #fb4934 #b8bb26 #fabd2f #83a598 #d3869b #8ec07c #ebdbb2',
  }),
  define('gruvbox-light', 'Gruvbox Light', 'light', 'Gruvbox', {
    background: '#fbf1c7',
    foreground: '#3c3836',
    cursor: '#3c3836',
    normal: '#ebdbb2 #cc241d #98971a #d79921 #458588 #b16286 #689d6a #7c6f64',
    bright: '#928374 #9d0006 #79740e #b57614 #076678 #8f3f71 #427b58 #3c3836',
  }),
  define('one-dark', 'One Dark', 'dark', 'Atom One Dark', {
    background: '#282c34',
    foreground: '#abb2bf',
    cursor: '#528bff',
    normal: '#282c34 #e06c75 #98c379 #e5c07b #61afef #c678dd #56b6c2 #abb2bf',
    bright: '#5c6370 #e06c75 #98c379 #d19a66 #61afef #c678dd #56b6c2 #ffffff',
  }),
  define('monokai', 'Monokai', 'dark', 'Base16 Monokai, after Wimer Hazenberg', {
    background: '#272822',
    foreground: '#f8f8f2',
    cursor: '#f8f8f2',
    normal: '#272822 #f92672 #a6e22e #f4bf75 #66d9ef #ae81ff #a1efe4 #f8f8f2',
    bright: '#75715e #f92672 #a6e22e #f4bf75 #66d9ef #ae81ff #a1efe4 #f9f8f5',
  }),
  define('catppuccin-latte', 'Catppuccin Latte', 'light', 'Catppuccin', {
    background: '#eff1f5',
    foreground: '#4c4f69',
    cursor: '#b97163',
    cursorAccent: '#eff1f5',
    selectionBackground: '#acb0be',
    selectionForeground: '#4c4f69',
    normal: '#5c5f77 #d20f39 #40a02b #df8e1d #1e66f5 #ea76cb #179299 #acb0be',
    bright: '#6c6f85 #de293e #49af3d #eea02d #456eff #fe85d8 #2d9fa8 #bcc0cc',
  }),
  define('catppuccin-frappe', 'Catppuccin Frappé', 'dark', 'Catppuccin', {
    background: '#303446',
    foreground: '#c6d0f5',
    cursor: '#f2d5cf',
    cursorAccent: '#303446',
    selectionBackground: '#626880',
    selectionForeground: '#c6d0f5',
    normal: '#51576d #e78284 #a6d189 #e5c890 #8caaee #f4b8e4 #81c8be #a5adce',
    bright: '#626880 #e67172 #8ec772 #d9ba73 #7b9ef0 #f2a4db #5abfb5 #b5bfe2',
  }),
  define('catppuccin-macchiato', 'Catppuccin Macchiato', 'dark', 'Catppuccin', {
    background: '#24273a',
    foreground: '#cad3f5',
    cursor: '#f4dbd6',
    cursorAccent: '#24273a',
    selectionBackground: '#5b6078',
    selectionForeground: '#cad3f5',
    normal: '#494d64 #ed8796 #a6da95 #eed49f #8aadf4 #f5bde6 #8bd5ca #a5adcb',
    bright: '#5b6078 #ec7486 #8ccf7f #e1c682 #78a1f6 #f2a9dd #63cbc0 #b8c0e0',
  }),
  define('catppuccin-mocha', 'Catppuccin Mocha', 'dark', 'Catppuccin', {
    background: '#1e1e2e',
    foreground: '#cdd6f4',
    cursor: '#f5e0dc',
    cursorAccent: '#1e1e2e',
    selectionBackground: '#585b70',
    selectionForeground: '#cdd6f4',
    normal: '#45475a #f38ba8 #a6e3a1 #f9e2af #89b4fa #f5c2e7 #94e2d5 #a6adc8',
    bright: '#585b70 #f37799 #89d88b #ebd391 #74a8fc #f2aede #6bd7ca #bac2de',
  }),
  define('tokyo-night', 'Tokyo Night', 'dark', 'Tokyo Night', {
    background: '#1a1b26',
    foreground: '#a9b1d6',
    normal: '#363b54 #f7768e #73daca #e0af68 #7aa2f7 #bb9af7 #7dcfff #787c99',
    bright: '#363b54 #f7768e #73daca #e0af68 #7aa2f7 #bb9af7 #7dcfff #acb0d0',
  }),
  define('tokyo-night-storm', 'Tokyo Night Storm', 'dark', 'Tokyo Night', {
    background: '#24283b',
    foreground: '#a9b1d6',
    normal: '#414868 #f7768e #73daca #e0af68 #7aa2f7 #bb9af7 #7dcfff #8089b3',
    bright: '#414868 #f7768e #73daca #e0af68 #7aa2f7 #bb9af7 #7dcfff #a9b1d6',
  }),
  define('rose-pine', 'Rosé Pine', 'dark', 'Rosé Pine', {
    background: '#191724',
    foreground: '#e0def4',
    cursor: '#6e6a86',
    cursorAccent: '#e0def4',
    selectionBackground: '#403d52',
    selectionForeground: '#e0def4',
    normal: '#26233a #eb6f92 #31748f #f6c177 #9ccfd8 #c4a7e7 #ebbcba #e0def4',
    bright: '#908caa #eb6f92 #31748f #f6c177 #9ccfd8 #c4a7e7 #ebbcba #e0def4',
  }),
  define('rose-pine-moon', 'Rosé Pine Moon', 'dark', 'Rosé Pine', {
    background: '#232136',
    foreground: '#e0def4',
    cursor: '#6e6a86',
    cursorAccent: '#e0def4',
    selectionBackground: '#44415a',
    selectionForeground: '#e0def4',
    normal: '#393552 #eb6f92 #3e8fb0 #f6c177 #9ccfd8 #c4a7e7 #ea9a97 #e0def4',
    bright: '#908caa #eb6f92 #3e8fb0 #f6c177 #9ccfd8 #c4a7e7 #ea9a97 #e0def4',
  }),
  define('rose-pine-dawn', 'Rosé Pine Dawn', 'light', 'Rosé Pine', {
    background: '#faf4ed',
    foreground: '#575279',
    cursor: '#797593',
    cursorAccent: '#faf4ed',
    selectionBackground: '#dfdad9',
    selectionForeground: '#575279',
    normal: '#f2e9e1 #b4637a #286983 #ea9d34 #56949f #907aa9 #d7827e #575279',
    bright: '#797593 #b4637a #286983 #ea9d34 #56949f #907aa9 #d7827e #575279',
  }),
  define('everforest-dark', 'Everforest Dark', 'dark', 'Everforest', {
    background: '#2d353b',
    foreground: '#d3c6aa',
    normal: '#343f44 #e67e80 #a7c080 #dbbc7f #7fbbb3 #d699b6 #83c092 #d3c6aa',
    bright: '#859289 #e67e80 #a7c080 #dbbc7f #7fbbb3 #d699b6 #83c092 #d3c6aa',
  }),
  define('everforest-light', 'Everforest Light', 'light', 'Everforest', {
    background: '#fdf6e3',
    foreground: '#5c6a72',
    normal: '#5c6a72 #f85552 #8da101 #dfa000 #3a94c5 #df69ba #35a77c #939f91',
    bright: '#5c6a72 #f85552 #8da101 #dfa000 #3a94c5 #df69ba #35a77c #f4f0d9',
  }),
  define('github-dark', 'GitHub Dark', 'dark', 'GitHub Theme', {
    background: '#0d1117',
    foreground: '#e6edf3',
    normal: '#484f58 #ff7b72 #3fb950 #d29922 #58a6ff #bc8cff #39c5cf #b1bac4',
    bright: '#6e7681 #ffa198 #56d364 #e3b341 #79c0ff #d2a8ff #56d4dd #ffffff',
  }),
  define('github-light', 'GitHub Light', 'light', 'GitHub Theme', {
    background: '#ffffff',
    foreground: '#1f2328',
    normal: '#24292f #cf222e #116329 #4d2d00 #0969da #8250df #1b7c83 #6e7781',
    bright: '#57606a #a40e26 #1a7f37 #633c01 #218bff #a475f9 #3192aa #8c959f',
  }),
  define('ayu-dark', 'Ayu Dark', 'dark', 'Ayu Colors', {
    background: '#0d1017',
    foreground: '#bfbdb6',
    normal: '#1b1f29 #f06b73 #70bf56 #fdb04c #4fbfff #d0a1ff #93e2c8 #c7c7c7',
    bright: '#686868 #f07178 #aad94c #ffb454 #59c2ff #d2a6ff #95e6cb #ffffff',
  }),
  define('ayu-light', 'Ayu Light', 'light', 'Ayu Colors', {
    background: '#f8f9fa',
    foreground: '#5c6166',
    normal: '#000000 #f06b6c #6cbf43 #e7a100 #21a1e2 #a176cb #4abc96 #c7c7c7',
    bright: '#686868 #f07171 #86b300 #eba400 #22a4e6 #a37acc #4cbf99 #d1d1d1',
  }),
  define('ayu-mirage', 'Ayu Mirage', 'dark', 'Ayu Colors', {
    background: '#1f2430',
    foreground: '#cccac2',
    normal: '#171b24 #f28273 #87d96c #fcca60 #6acdff #ddbbff #93e2c8 #c7c7c7',
    bright: '#686868 #f28779 #d5ff80 #ffcd66 #73d0ff #dfbfff #95e6cb #ffffff',
  }),
  define('night-owl', 'Night Owl', 'dark', 'Night Owl', {
    background: '#011627',
    foreground: '#d6deeb',
    selectionBackground: '#1d3b53',
    selectionForeground: '#d6deeb',
    normal: '#011627 #ef5350 #22da6e #c5e478 #82aaff #c792ea #21c7a8 #ffffff',
    bright: '#575656 #ef5350 #22da6e #ffeb95 #82aaff #c792ea #7fdbca #ffffff',
  }),
]

/**
 * The union of the names in THEME_COLOURS. define() leaves these fields out of what its caller
 * passes as an object, because it fills them from the two strings.
 */
type AnsiColour = (typeof THEME_COLOURS)[number]

/** `normal` and `bright` are black, red, green, yellow, blue, magenta, cyan and white. */
function define(
  id: string,
  name: string,
  kind: ThemeDefinition['kind'],
  source: keyof typeof UPSTREAM,
  { normal, bright, ...others }: Omit<TerminalTheme, AnsiColour> & { normal: string; bright: string },
): ThemeDefinition {
  // Joined with one space, the two strings give one list of 16: the normal colours at 0 to 7, the
  // bright ones at 8 to 15. For "dracula", #ff5555 is at 1 and #6272a4 at 8. Exactly one space
  // must separate the colours, as a second one would add an empty entry and shift all that follow.
  const colours = `${normal} ${bright}`.split(' ')
  // Pairs the name at each position with the colour at the same position. With too few colours,
  // the last names get undefined, which the cast hides from the compiler but the test reports.
  // Surplus colours are dropped without notice. A missing normal colour also moves every bright
  // one down by one place.
  const ansi = Object.fromEntries(THEME_COLOURS.map((field, at) => [field, colours[at]])) as Record<AnsiColour, string>
  // The source serves both as the text to show and as the key for the address.
  const license = { spdxId: 'MIT', source, url: UPSTREAM[source] }
  // The id and name stand in the definition and again in the theme, so that the theme can be used
  // by itself. `normal` and `bright` were taken out of `others` above, so the compact strings do
  // not end up among the theme's fields. Optional colours that the entry leaves out stay absent
  // here, with no default filled in.
  return { id, name, kind, license, theme: { id, name, ...others, ...ansi } }
}
