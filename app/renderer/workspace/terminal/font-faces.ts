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

/** True for a font of this computer, too. */
export const isFontLoaded = (family: string): boolean => facesOf(family).every((face) => document.fonts.check(face))

/** A face that fails leaves the fallback, which measures true as well. */
export const loadFont = (family: string): Promise<unknown> =>
  Promise.allSettled(facesOf(family).map((face) => document.fonts.load(face)))
