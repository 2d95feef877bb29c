import '@fontsource/jetbrains-mono/400.css'
import '@fontsource/jetbrains-mono/700.css'
import { FONTS } from './fonts.ts'

// The widget and all it needs, for `import()`: a window that shows no terminal loads none of it.
export { createTerminal } from './controller.ts'

// The widget measures its cells once, as it opens. A face that fails leaves the fallback, which measures true as well.
await Promise.allSettled(
  FONTS.flatMap(({ cssFamily }) =>
    ['normal', 'bold'].map((weight) => document.fonts.load(`${weight} 1em ${cssFamily}`)),
  ),
)
