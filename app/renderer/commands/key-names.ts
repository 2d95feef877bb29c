import type { Language } from '#core-model/i18n/languages'
import { i18n } from '../i18n/i18n.ts'

/** What is printed on the keyboards of a language, where it differs from English ones. */
const NAMES: Partial<Record<Language, Readonly<Record<string, string>>>> = {
  de: {
    Ctrl: 'Strg',
    Shift: 'Umschalt',
    Escape: 'Esc',
    Space: 'Leertaste',
    Backspace: 'Rücktaste',
    Delete: 'Entf',
    Up: '↑',
    Down: '↓',
    Left: '←',
    Right: '→',
    Home: 'Pos1',
    End: 'Ende',
    PageUp: 'Bild↑',
    PageDown: 'Bild↓',
  },
  es: {
    Shift: 'Mayús',
    Escape: 'Esc',
    Enter: 'Intro',
    Space: 'Espacio',
    Backspace: 'Retroceso',
    Delete: 'Supr',
    Up: '↑',
    Down: '↓',
    Left: '←',
    Right: '→',
    Home: 'Inicio',
    End: 'Fin',
    PageUp: 'RePág',
    PageDown: 'AvPág',
  },
  fr: {
    Shift: 'Maj',
    Escape: 'Échap',
    Enter: 'Entrée',
    Space: 'Espace',
    Backspace: 'Retour arrière',
    Delete: 'Suppr',
    Up: '↑',
    Down: '↓',
    Left: '←',
    Right: '→',
    Home: 'Début',
    End: 'Fin',
    PageUp: 'Pg préc',
    PageDown: 'Pg suiv',
  },
  ja: { Escape: 'Esc', Space: 'スペース', Up: '↑', Down: '↓', Left: '←', Right: '→' },
  'pt-BR': { Escape: 'Esc', Space: 'Espaço', Up: '↑', Down: '↓', Left: '←', Right: '→' },
}

/** The name of a key of an accelerator, in the person's language. */
export const keyName = (key: string): string => NAMES[i18n.language as Language]?.[key] ?? key
