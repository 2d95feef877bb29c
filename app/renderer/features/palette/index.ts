import { registerPaletteFeature } from './PaletteOverlay.tsx'

registerPaletteFeature()
