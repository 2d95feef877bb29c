import { registerTerminalAddon } from '../../workspace/runtime/addons.ts'
import { localEchoAddon } from './addon.ts'

registerTerminalAddon(localEchoAddon)
