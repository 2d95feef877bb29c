import type { ComponentProps } from 'react'
import { cn } from '../cn.ts'
import { type FieldControlProps, useFieldControl } from './field-context.ts'
import { inputClass, invalidClass } from '../styles.ts'

export function Input({ invalid, required, className, ...props }: ComponentProps<'input'> & FieldControlProps) {
  const control = useFieldControl({ ...props, invalid, required })
  return <input spellCheck={false} {...props} {...control} className={cn(inputClass, invalidClass, className)} />
}
