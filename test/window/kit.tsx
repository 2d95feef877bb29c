import { type ReactNode, useState } from 'react'
import { onTestFinished } from 'vitest'
import { render } from 'vitest-browser-react'
import { page } from 'vitest/browser'
import '../../app/renderer/i18n/i18n.ts'
import { useToastStore } from '../../app/renderer/kit/layers/toast.ts'
import { ToastProvider } from '../../app/renderer/kit/layers/ToastProvider.tsx'
import { TooltipProvider } from '../../app/renderer/kit/layers/Tooltip.tsx'
import '../../app/renderer/theme.css'

/** Renders components like in a window, with its styles, texts and providers. */
export async function draw(content: ReactNode) {
  onTestFinished(() => useToastStore.setState({ toasts: [] }))
  await page.viewport(900, 600)
  const drawn = await render(content, { wrapper: Providers })
  // Makes the first Tab go to the first control, wherever the previous test has left the focus.
  if (document.activeElement === document.body) {
    drawn.container.tabIndex = -1
    drawn.container.focus()
    drawn.container.blur()
  }
  return drawn
}

/** Holds the value of a control like a screen would; `ownedValue` reads it. */
export function Owner<Value>(props: {
  initial: Value
  children: (value: Value, set: (value: Value) => void) => ReactNode
}) {
  const [value, setValue] = useState(props.initial)
  return (
    <>
      {props.children(value, setValue)}
      <output data-testid="value">{String(value)}</output>
    </>
  )
}

export const ownedValue = (): string => page.getByTestId('value').element().textContent
export const button = (name: string) => page.getByRole('button', { name, exact: true })

function Providers({ children }: { children: ReactNode }) {
  return (
    <TooltipProvider>
      <ToastProvider>{children}</ToastProvider>
    </TooltipProvider>
  )
}
