/*
 * Registers the terminal uploads once, as an effect of being imported.
 */
import { registerTerminalUploads } from './uploads.tsx'

registerTerminalUploads()
