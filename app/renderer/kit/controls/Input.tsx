import { type ComponentProps, useEffect, useImperativeHandle, useRef } from 'react'
import { cn } from '../cn.ts'
import { type FieldControlProps, useFieldControl } from './field-context.ts'
import { inputClass, invalidClass } from '../styles.ts'

export function Input({ ref, invalid, required, className, ...props }: ComponentProps<'input'> & FieldControlProps) {
  const control = useFieldControl({ ...props, invalid, required })
  const element = useRef<HTMLInputElement>(null)
  useImperativeHandle(ref, () => element.current!, [])
  // React and the browser keep the field that last had the focus after it has left the page, and it may hold a secret.
  useEffect(() => {
    const input = element.current
    return () => {
      if (input?.isConnected === false) input.value = input.defaultValue = ''
    }
  }, [])
  return (
    <input
      ref={element}
      spellCheck={false}
      {...props}
      {...control}
      className={cn(inputClass, invalidClass, className)}
    />
  )
}
