/*
 * Registers the terminal workspace, then starts restoring and saving its tabs.
 */
import { bootTerminalFeature } from './last-session.ts'
import { registerTerminalWorkspace } from './register.ts'

registerTerminalWorkspace()
bootTerminalFeature()
