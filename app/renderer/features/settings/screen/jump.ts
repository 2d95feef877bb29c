const JUMP_RING_MS = 1600
const RING_CLASSES = ['outline-2', '-outline-offset-2', 'outline-primary', 'rounded-lg']
const CONTROL = ':is(input, textarea, button, select):not([data-help], [tabindex="-1"], :disabled)'

/**
 * Scrolls to a setting's row, focuses its control and highlights it. Returns the function that ends the highlight
 * early.
 */
export function highlightRow(settingKey: string): (() => void) | undefined {
  const row = document.getElementById(`setting-${settingKey}`)
  if (!row) return undefined
  row.scrollIntoView({ block: 'center' })
  const control = row.matches(CONTROL) ? row : row.querySelector<HTMLElement>(CONTROL)
  control?.focus({ preventScroll: true })

  const added = RING_CLASSES.filter((name) => !row.classList.contains(name))
  row.classList.add(...added)
  const timer = setTimeout(end, JUMP_RING_MS)
  function end(): void {
    clearTimeout(timer)
    row?.classList.remove(...added)
  }
  return end
}
