import { type ComponentType, createElement, lazy } from 'react'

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
      try {
        return { default: (await load())[name] }
      } catch (error) {
        failedLoads.add(() => (component = start()))
        throw error
      }
    })
  let component: ComponentType<Props> = start()
  return (props) => createElement(component, props)
}
