/*
 * Importing this module registers the local echo add-on, nothing more.
 */
import { registerTerminalAddon } from '../../workspace/runtime/addons.ts'
import { localEchoAddon } from './local-echo.ts'

registerTerminalAddon(localEchoAddon)
