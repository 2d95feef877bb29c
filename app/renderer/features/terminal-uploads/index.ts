import { registerTerminalUploads } from './register.ts'

registerTerminalUploads()
