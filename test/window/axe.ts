import axe from 'axe-core'

/**
 * The serious and critical problems that axe finds in the page, with a line for each element. Expect it to equal `[]`.
 */
export async function seriousFindings(within: Element = document.body): Promise<string[]> {
  // Finishes transitions, so that final colours are checked.
  for (const animation of document.getAnimations()) if (animation instanceof CSSTransition) animation.finish()
  const { violations } = await axe.run(within, { resultTypes: ['violations'], elementRef: true })
  return violations
    .map((violation) => ({
      ...violation,
      nodes: violation.nodes.filter(({ element }) => !isExempt(violation.id, element)),
    }))
    .filter(({ impact }) => impact === 'serious' || impact === 'critical')
    .flatMap(({ id, nodes }) => nodes.map(({ html, failureSummary }) => `${id}: ${html} ${failureSummary}`))
}

/**
 * An option is named after its title, which is what people would say to choose it, and sometimes what matters next. axe
 * wants all its text in the name.
 */
const isExempt = (rule: string, element: HTMLElement | undefined): boolean =>
  rule === 'label-content-name-mismatch' &&
  element?.role === 'option' &&
  (element.ariaLabel ?? '').split(', ').every((part) => element.textContent.includes(part))
