const CONTROL =
  ':is(input, select, textarea, button, [role=combobox], [role=spinbutton], [tabindex]):not([tabindex="-1"], :disabled)'

/** Where the keyboard should land inside an element. Help buttons are no tab stops, and so are passed over. */
export function firstControl(within: Element | null): HTMLElement | undefined {
  return [...(within?.querySelectorAll<HTMLElement>(CONTROL) ?? [])].find((control) => control.checkVisibility())
}
