/*
 * Registers the SFTP feature as a side effect of being imported, and exports nothing.
 */
import { registerSftpFeature } from './register.tsx'

registerSftpFeature()
