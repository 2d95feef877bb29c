import { bootTerminalFeature } from './boot.ts'
import { registerTerminalWorkspace } from './register.ts'

registerTerminalWorkspace()
bootTerminalFeature()
