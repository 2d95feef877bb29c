/*
 * Turns sharing on as a side effect of being imported.
 */
import { registerSharing } from './register.ts'

registerSharing()
