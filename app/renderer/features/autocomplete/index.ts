import { registerPaneSlot } from '../../frame/registry.ts'
import { registerTerminalAddon } from '../../workspace/runtime/addons.ts'
import { autocompleteAddon } from './addon.ts'
import { Autocomplete } from './Autocomplete.tsx'

registerTerminalAddon(autocompleteAddon)
registerPaneSlot({ id: 'autocomplete', slot: 'overlay', order: 10, component: Autocomplete })
