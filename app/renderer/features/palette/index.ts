/*
 * Importing this module registers the palette; it exports nothing.
 */
import { registerPaletteFeature } from './Palette.tsx'

registerPaletteFeature()
