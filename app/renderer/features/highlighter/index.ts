import { setHighlightProbe } from '../../test-probe.ts'
import { registerTerminalAddon } from '../../workspace/runtime/addons.ts'
import { highlighterAddon, highlightStats } from './addon.ts'

registerTerminalAddon(highlighterAddon)
setHighlightProbe(highlightStats)
