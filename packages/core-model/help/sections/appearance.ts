/*
 * Provides the help for the look of the app and of its terminals, and for the editor and import of
 * custom themes, through a single section call. The texts are fixed except one, which takes its
 * contrast ratio from the colour module, so the number shown is the exported one. It is inserted
 * while this module loads, so colours.ts must have set its constant by then, which the import
 * ensures as long as the two do not import each other in a circle. The settings entries have no
 * label, while the three theme entries bring their own.
 */
import { READABLE_CONTRAST_RATIO } from '../../appearance/colours.ts'
import { section } from '../entry.ts'

/**
 * Four entries have choices, an object from an option's id to its name in the text. For the app
 * theme and the language, the summary also lists the options in prose, so adding one means editing
 * both places: the language summary names six languages, and its choices hold those six plus
 * system. The key pt-BR is quoted because a hyphen is not allowed in a bare property name. The
 * entry theme.color is worded for any colour of a theme, so it must not mention a particular one
 * except as a rule, as it does for the cursor.
 */
export const settingsAppearance = section('Settings: Appearance', 'Settings › Appearance', {
  'settings.appTheme': {
    summary: 'Light or dark colours for the app itself. “System” follows the setting of your computer or phone.',
    default: 'System.',
    choices: { system: 'System', light: 'Light', dark: 'dark' },
  },
  'settings.appThemeName': {
    summary:
      'The colours of the app itself: Velmarch is deep blue, Arctic cool blue-grey, Solar warm cream and teal, Graphite neutral grey, Forest green, and High contrast black and white with strong colours. Each keeps text readable and has a light and a dark version; “Light or dark” picks which. The terminal has its own theme.',
    default: 'Velmarch.',
    choices: {
      velmarch: 'Velmarch',
      arctic: 'Arctic',
      solar: 'Solar',
      graphite: 'Graphite',
      forest: 'Forest',
      contrast: 'High contrast',
    },
  },
  'settings.appAccent': {
    summary:
      "The colour of buttons, links, the selected row and the outline around the part that has the focus. “Theme colour” uses the colour theme's own; a swatch or “Custom colour” replaces it. A colour that would be hard to read is made just light or dark enough.",
    default: 'Theme colour.',
  },
  'settings.language': {
    summary:
      'The language of menus, buttons and messages: English, Spanish, German, French, Brazilian Portuguese or Japanese, each listed in its own name. “System default” follows your computer or phone, with English where the app does not speak its language. Dates, times, numbers and file sizes follow too. Kept per device.',
    default: 'System default.',
    caution: 'Long generated documents stay in English.',
    choices: {
      system: 'System default',
      en: 'English',
      es: 'Spanish',
      de: 'German',
      fr: 'French',
      'pt-BR': 'Brazilian Portuguese',
      ja: 'Japanese',
    },
  },
  'settings.interfaceSize': {
    summary:
      "The size of text, buttons and spacing across the app: Compact, Default or Large. The terminal's font size is separate (Settings › Terminal). Kept per computer.",
    default: 'Default.',
    apps: 'desktop',
  },
  'settings.systemTitleBar': {
    summary:
      "The app draws its own bar at the top of the window, with the menu, the tabs and the window buttons. Turn this on to get your system's title bar instead. Kept per computer; it takes effect when you start the app again.",
    default: 'Off.',
    caution:
      "On a scaled Wayland screen the window always has the system's title bar, because only then is its text sharp.",
    apps: 'desktop',
  },
  'settings.forms.defaultMode': {
    summary:
      'How “New host” and the other editors open. A wizard asks one thing at a time; the full form shows every field at once. You can switch between them while one is open.',
    default: 'Full form on desktop, wizard on mobile.',
    choices: { wizard: 'wizard', form: 'full form' },
  },
  'settings.terminalThemeId': {
    summary:
      'The colours of terminals that have no theme of their own. “Same as the app” follows its light or dark look. A host or group can set its own theme, and one picked inside a session wins for that session.',
    default: 'Same as the app.',
  },
  'settings.keepTextReadable': {
    summary: `Text whose colour is too close to the one behind it is lifted until it can be read (a contrast of ${READABLE_CONTRAST_RATIO}:1). That helps in a theme such as Solarized, whose black and bright black are tones of its background. Readable colours and the theme itself are not changed. Off, every colour shows exactly as the theme defines it.`,
    default: 'On.',
  },
  'theme.name': {
    label: 'Name',
    summary: 'What your theme is called in theme lists. Required, up to 64 characters.',
    example: 'Midnight',
  },
  'theme.color': {
    label: 'Colour',
    summary:
      'One colour of the theme, as a hex value. Background and foreground are required. A colour left at “Default” is worked out from those two (the cursor takes the foreground) or comes from the standard 16-colour palette.',
    example: '#1a2b3c',
    altLabels: ['Hex colour'],
  },
  'theme.paste': {
    label: 'Paste JSON',
    summary:
      'Paste a theme to import it: JSON exported from the app, or the XML of an iTerm2 .itermcolors file. Its colours are checked first, and it is added to your custom themes without replacing one of the same name.',
    apps: 'mobile',
  },
})
