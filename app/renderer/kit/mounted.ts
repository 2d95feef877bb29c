import { type RefObject, useEffect, useRef } from 'react'

/** For requests that may end after their component was unmounted. */
export function useMounted(): RefObject<boolean> {
  const isMounted = useRef(false)
  useEffect(() => {
    isMounted.current = true
    return () => void (isMounted.current = false)
  }, [])
  return isMounted
}
