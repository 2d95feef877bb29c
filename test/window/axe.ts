import axe from 'axe-core'

/** What axe finds serious or critical in the page as it stands, a line for each element. Expect it to equal `[]`. */
export async function seriousFindings(within: Element = document.body): Promise<string[]> {
  // Colours are judged as they are once they have faded in.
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

/** An option is named by its title, which is what one would say to choose it. axe wants every column in the name. */
const isExempt = (rule: string, element: HTMLElement | undefined): boolean =>
  rule === 'label-content-name-mismatch' &&
  element?.role === 'option' &&
  element.textContent.includes(element.ariaLabel ?? '')
