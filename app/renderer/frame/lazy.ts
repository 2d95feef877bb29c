import { type ComponentType, createElement, lazy } from 'react'

/** Each starts its load afresh at the next drawing. */
const failedLoads = new Set<() => void>()

/** React keeps the failure of a `lazy` component for good. */
export function retryFailedLoads(): void {
  for (const startOver of failedLoads) startOver()
  failedLoads.clear()
}

/** React's `lazy` for a module with a named export. */
export function lazyNamed<Name extends string, Props>(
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
