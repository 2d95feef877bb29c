/** For the `ref` of what appears at the end of a form or dialog, which may be out of sight in a low window. */
export function reveal(element: HTMLElement | null): void {
  element?.scrollIntoView({ block: 'nearest' })
}
