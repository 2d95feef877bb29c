import { type ComponentProps, use, useEffect, useImperativeHandle, useRef } from 'react'
import { cn } from '../cn.ts'
import { type FieldControlProps, HeldContext, useFieldControl } from './field-context.ts'
import { inputClass, invalidClass } from '../styles.ts'

export function Input({ ref, invalid, required, className, ...props }: ComponentProps<'input'> & FieldControlProps) {
  const control = useFieldControl({ ...props, invalid, required })
  const isHeld = use(HeldContext)
  const element = useRef<HTMLInputElement>(null)
  useImperativeHandle(ref, () => element.current!, [])
  // React and the browser keep a reference to the last focused field after it is removed, and its value may be a
  // secret.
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
      readOnly={props.readOnly || isHeld}
      className={cn(inputClass, invalidClass, className)}
    />
  )
}
