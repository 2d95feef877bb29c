import { type ComponentType, createElement, lazy } from 'react'
import { holdKeys, isByKey } from '../kit/layers/keyboard.ts'

/** Each makes its component load again at the next render. */
const failedLoads = new Set<() => void>()

/** A component from React's `lazy` never recovers from a failed load, so it is replaced. */
export function retryFailedLoads(): void {
  for (const reset of failedLoads) reset()
  failedLoads.clear()
}

/** React's `lazy` for a module with a named export. */
export function lazyNamed<Name extends string, Props extends object>(
  load: () => Promise<Record<Name, ComponentType<Props>>>,
  name: Name,
): ComponentType<Props> {
  const start = () =>
    lazy<ComponentType<Props>>(async () => {
      const typeHeldKeys = isByKey() ? holdKeys() : undefined
      try {
        return { default: (await load())[name] }
      } catch (error) {
        failedLoads.add(() => (component = start()))
        throw error
      } finally {
        void typeHeldKeys?.()
      }
    })
  let component: ComponentType<Props> = start()
  return (props) => createElement(component, props)
}
