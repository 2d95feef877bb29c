/*
 * Binds each kind of prompt to the component that shows it. The bindings are made as a side effect
 * of importing this module, so it must be imported before a prompt arrives.
 */
import { registerPrompt } from '../../frame/registry.ts'
import { AuthPrompt, HostkeyChangedPrompt, HostkeyNewPrompt, PassphrasePrompt } from './ConnectPrompts.tsx'
import { NoticePrompt, SaveCredentialsPrompt, TeamHostChangedPrompt } from './Confirmations.tsx'

registerPrompt('hostkey-new', HostkeyNewPrompt)
registerPrompt('hostkey-changed', HostkeyChangedPrompt)
registerPrompt('auth', AuthPrompt)
registerPrompt('passphrase', PassphrasePrompt)
registerPrompt('save-credentials', SaveCredentialsPrompt)
registerPrompt('notice', NoticePrompt)
registerPrompt('team-host-changed', TeamHostChangedPrompt)
