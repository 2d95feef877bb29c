import './print-area.css'

/** Prints only the element marked with `data-print-area`. */
export function printArea(): void {
  const { classList } = document.documentElement
  classList.add('velmarch-printing')
  try {
    window.print()
  } finally {
    classList.remove('velmarch-printing')
  }
}
