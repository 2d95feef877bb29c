import { INVOKE_CHANNELS } from '#contract/ipc/channels'
import { VelmarchError } from '#core-model/errors'
import type { Router } from '../ipc/router.ts'

/**
 * For a service that this build does not have. A name that ends in a dot stands for all that begin with it. A request
 * that has its handler keeps it.
 */
export function refuseAbsent(router: Router, names: string[], message: string, code = 'NOT_AVAILABLE'): void {
  for (const channel of INVOKE_CHANNELS) {
    const matches = (name: string) => (name.endsWith('.') ? channel.startsWith(name) : channel === name)
    if (names.some(matches) && !router.hasHandler(channel))
      router.handle(channel, () => Promise.reject(new VelmarchError(code, message)))
  }
}
