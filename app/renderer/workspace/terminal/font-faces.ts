import '@fontsource/cascadia-code/400.css'
import '@fontsource/cascadia-code/700.css'
import '@fontsource/fira-code/400.css'
import '@fontsource/fira-code/700.css'
import '@fontsource/jetbrains-mono/400.css'
import '@fontsource/jetbrains-mono/700.css'
import '@fontsource/source-code-pro/400.css'
import '@fontsource/source-code-pro/700.css'
import './hack.css'

const facesOf = (family: string) => ['normal', 'bold'].map((weight) => `${weight} 1em ${family}`)

/** Also true for an installed font. */
export const isFontLoaded = (family: string): boolean => facesOf(family).every((face) => document.fonts.check(face))

/** If a face fails to load, the fallback font is used, which can be measured as well. */
export const loadFont = (family: string): Promise<unknown> =>
  Promise.allSettled(facesOf(family).map((face) => document.fonts.load(face)))
