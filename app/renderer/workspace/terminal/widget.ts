import { currentSettings } from '../../state/settings.ts'
import { loadFont } from './font-faces.ts'
import { cssFontFamily } from './fonts.ts'

// The widget and all it needs, for `import()`: a window that shows no terminal loads none of it.
export { createTerminal } from './controller.ts'

// So that the first session is opened in the size that it will have.
await loadFont(cssFontFamily(currentSettings().fontFamily))
