import { useEffect, useState } from 'react'

/** A pause in typing. A screen reader would otherwise say something else for each letter. */
const SAY_AFTER_MS = 500

/** Tells screen readers what Enter would open. While somebody types, they do not read the highlighted row. */
export function SearchResult({ text }: { text: string | undefined }) {
  const [said, say] = useState<string>()
  useEffect(() => {
    const timer = setTimeout(say, SAY_AFTER_MS, text)
    return () => clearTimeout(timer)
  }, [text])
  return (
    <p role="status" className="sr-only">
      {said}
    </p>
  )
}
