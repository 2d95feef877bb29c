import { useLayoutEffect } from 'react'

/** Marks the child of the body that stays usable while all others are inert. */
export const LOCK_ROOT_ATTR = 'data-lock-root'

/**
 * While `locked`, every other child of the body is inert and hidden from screen readers, including those added later.
 */
export function useInertBehind(locked: boolean): void {
  useLayoutEffect(() => {
    if (!locked) return undefined
    const restores = new Map<Element, () => void>()
    function hideChildren(): void {
      for (const child of document.body.children)
        if (!child.hasAttribute(LOCK_ROOT_ATTR) && !restores.has(child)) restores.set(child, hide(child))
    }
    hideChildren()
    const observer = new MutationObserver(hideChildren)
    observer.observe(document.body, { childList: true })
    return () => {
      observer.disconnect()
      for (const restore of restores.values()) restore()
    }
  }, [locked])
}

function hide(element: Element): () => void {
  const wasInert = element.hasAttribute('inert')
  // Elements hidden by a modal dialog are restored by that dialog, which may be gone by the unlock.
  const ownHiding = element.hasAttribute('data-aria-hidden') ? null : element.ariaHidden
  element.toggleAttribute('inert', true)
  element.ariaHidden = 'true'
  return () => {
    element.toggleAttribute('inert', wasInert)
    element.ariaHidden = ownHiding
  }
}
