import { registerPrompt } from '../../frame/registry.ts'
import { AuthPrompt } from './AuthPrompt.tsx'
import { BroadcastConfirmPrompt, SaveCredentialsPrompt } from './Confirmations.tsx'
import { HostkeyChangedPrompt, HostkeyNewPrompt } from './HostkeyPrompts.tsx'
import { PassphrasePrompt } from './PassphrasePrompt.tsx'
import { TeamHostChangedPrompt } from './TeamHostChangedPrompt.tsx'

registerPrompt('hostkey-new', HostkeyNewPrompt)
registerPrompt('hostkey-changed', HostkeyChangedPrompt)
registerPrompt('auth', AuthPrompt)
registerPrompt('passphrase', PassphrasePrompt)
registerPrompt('save-credentials', SaveCredentialsPrompt)
registerPrompt('broadcast-confirm', BroadcastConfirmPrompt)
registerPrompt('team-host-changed', TeamHostChangedPrompt)
