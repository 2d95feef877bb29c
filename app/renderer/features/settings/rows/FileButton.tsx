/*
 * Opens the browser's file picker from a styled button, by passing the click on to a hidden file
 * input, and reports the chosen file.
 */
import { useRef } from 'react'
import { Button, type ButtonProps } from '../../../kit/controls/Button.tsx'

export function FileButton({
  accept,
  onFile,
  ...button
}: ButtonProps & { accept?: string; onFile: (file: File) => unknown }) {
  const input = useRef<HTMLInputElement>(null)
  return (
    <>
      <Button {...button} onClick={() => input.current?.click()} />
      <input
        ref={input}
        type="file"
        hidden
        accept={accept}
        onChange={({ target }) => {
          // Read first, because clearing the input also empties its `files`.
          const file = target.files?.[0]
          // Cleared, so that choosing the same file again triggers a change event, too.
          target.value = ''
          if (file) onFile(file)
        }}
      />
    </>
  )
}
