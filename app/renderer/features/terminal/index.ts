import { followHostTitles } from './host-titles.ts'
import { registerTerminalWorkspace } from './register.ts'

registerTerminalWorkspace()
followHostTitles()
