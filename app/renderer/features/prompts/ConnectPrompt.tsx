/*
 * Picks the component that matches a prompt's kind and gives it a respond function bound to that
 * prompt. The remaining props travel down as the PlaceContext value. A kind other than the four
 * handled here renders nothing inside the provider.
 */
import type { PromptKind, PromptResponse } from '#core-model/connect/prompts'
import { type Prompt, usePromptsStore } from '../../state/prompts.ts'
import { AuthPrompt } from './AuthPrompt.tsx'
import { HostkeyChangedPrompt, HostkeyNewPrompt } from './HostkeyPrompts.tsx'
import { PassphrasePrompt } from './PassphrasePrompt.tsx'
import { type Place, PlaceContext } from './Question.tsx'

/**
 * A connection's question inside its connect screen. Use a different key for each prompt, so that no typed text carries
 * over.
 */
export function ConnectPrompt({ prompt, ...place }: Place & { prompt: Prompt }) {
  // The store is read when the answer is given, so this component does not subscribe to it. The
  // function is new on every render, so an effect that depends on it will run again.
  const respond = (response: PromptResponse<PromptKind>) =>
    usePromptsStore.getState().respond(prompt.promptId, response)
  return (
    <PlaceContext value={place}>
      {prompt.kind === 'hostkey-new' && <HostkeyNewPrompt prompt={prompt} respond={respond} />}
      {prompt.kind === 'hostkey-changed' && <HostkeyChangedPrompt prompt={prompt} respond={respond} />}
      {prompt.kind === 'auth' && <AuthPrompt prompt={prompt} respond={respond} />}
      {prompt.kind === 'passphrase' && <PassphrasePrompt prompt={prompt} respond={respond} />}
    </PlaceContext>
  )
}
