/*
 * Shows a row of tabs and the content of the selected one. Each item supplies both its tab and its
 * panel, which Radix connects through the item's value. The caller keeps the selection, so a click
 * or an arrow key changes nothing until a new `value` is passed in.
 */
import { Tabs as Primitive } from 'radix-ui'
import type { ReactNode } from 'react'

export interface TabsProps<Value extends string> {
  /**
   * Values must be unique, since they are the React keys and also link a tab to its panel.
   */
  items: readonly { value: Value; label: ReactNode; content: ReactNode }[]
  value: Value
  onValueChange: (value: Value) => void
  'aria-label'?: string
}

export function Tabs<Value extends string>({ items, value, onValueChange, ...list }: TabsProps<Value>) {
  return (
    <Primitive.Root
      value={value}
      onValueChange={(next) => onValueChange(next as Value)}
      className="flex min-h-0 flex-col"
    >
      <Primitive.List {...list} className="flex shrink-0 flex-wrap gap-x-1 border-b">
        {items.map((item) => (
          <Primitive.Trigger
            key={item.value}
            value={item.value}
            className="-mb-px flex h-control items-center gap-1.5 rounded-t-sm border-b-2 border-transparent px-2 font-medium whitespace-nowrap text-muted -outline-offset-2 hover:text-text aria-selected:border-primary aria-selected:text-text"
          >
            {item.label}
          </Primitive.Trigger>
        ))}
      </Primitive.List>
      {items.map((item) => (
        <Primitive.Content key={item.value} value={item.value} className="mt-3 min-h-0 flex-1 rounded-xs">
          {item.content}
        </Primitive.Content>
      ))}
    </Primitive.Root>
  )
}
