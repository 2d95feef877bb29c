import { currentSettings } from '../../state/settings.ts'
import { loadFont } from './font-faces.ts'
import { cssFontFamily } from './fonts.ts'

// The widget and everything that it needs, for `import()`: a window without terminals loads none of it.
export { createTerminal } from './controller.ts'

// Loaded first, so that the first session is opened with its final size.
await loadFont(cssFontFamily(currentSettings().fontFamily))
