/**
 * Reports later changes of a media query until the returned function is called; the current state
 * is not reported, so callers read it themselves.
 */
export function onMediaChange(query: string, listener: () => void): () => void {
  const media = matchMedia(query)
  media.addEventListener('change', listener)
  return () => media.removeEventListener('change', listener)
}

export const wantsReducedMotion = (): boolean => matchMedia('(prefers-reduced-motion: reduce)').matches
