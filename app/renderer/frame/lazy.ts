import { type ComponentType, type ReactNode, Suspense, createElement, lazy } from 'react'
import { create } from 'zustand'
import { holdKeys } from '../kit/layers/hold-keys.ts'
import { isByKey } from '../kit/layers/keyboard.ts'

/** Each makes its component load again at the next render. */
const failedLoads = new Set<() => void>()

/** A component from React's `lazy` never recovers from a failed load, so it is replaced. */
export function retryFailedLoads(): void {
  for (const reset of failedLoads) reset()
  failedLoads.clear()
}

const useLoads = create(() => 0)

/**
 * Shows lazy components. Within 300 ms of a fallback, React's `Suspense` alone shows what has loaded only once
 * something else redraws it. Here, the load does.
 */
export function Loading({ fallback, children }: { fallback?: ReactNode; children: ReactNode }): ReactNode {
  useLoads()
  return createElement(Suspense, { fallback }, children)
}

/** React's `lazy` for a module with a named export. To be used within `Loading`. */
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
        // React redraws only after it has taken the result.
        queueMicrotask(() => useLoads.setState((loads) => loads + 1))
      }
    })
  let component: ComponentType<Props> = start()
  return (props) => createElement(component, props)
}
