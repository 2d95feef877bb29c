import './print-area.css'

/** Prints what is marked with `data-print-area`, and nothing else of the window. */
export function printArea(): void {
  const { classList } = document.documentElement
  classList.add('velmarch-printing')
  try {
    window.print()
  } finally {
    classList.remove('velmarch-printing')
  }
}
