/*
 * Importing this module connects the suggestions to every terminal and pane; the Tab add-on looks
 * up a completer when Tab arrives, not at registration.
 */
import { registerPaneSlot } from '../../frame/registry.ts'
import { registerTerminalAddon } from '../../workspace/runtime/addons.ts'
import { autocompleteAddon, completers } from './addon.ts'
import { Autocomplete } from './Autocomplete.tsx'
import { tabKeyAddon } from './tab-key.ts'

registerTerminalAddon(autocompleteAddon)
registerTerminalAddon(tabKeyAddon((paneId) => completers.get(paneId)))
registerPaneSlot({ id: 'autocomplete', slot: 'overlay', order: 10, component: Autocomplete })
