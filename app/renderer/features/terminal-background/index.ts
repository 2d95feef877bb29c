/*
 * Registers the background picture once, as an effect of being imported.
 */
import { registerBackgroundPicture } from './background.ts'

registerBackgroundPicture()
