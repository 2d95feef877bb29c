/*
 * Draws warnings as a bordered, scrolling list through VirtualList. Each row takes the file and
 * line out of its warning and hands the remaining fields to errorText for the message. The place
 * is added at the end of the row.
 */
import type { AnyError } from '#core-model/error-text'
import { errorText } from '../../format/connect.ts'
import { SeverityIcon } from '../../kit/display/SeverityIcon.tsx'
import { VirtualList } from '../../kit/screens/VirtualList.tsx'

export interface Warning extends AnyError {
  file?: string
  line?: number
}

/** What an import or restore had to leave out. There may be a warning for every line of a file. */
export function Warnings({ label, warnings }: { label: string; warnings: readonly Warning[] }) {
  // Without this, an empty but labelled list would still be rendered.
  if (warnings.length === 0) return null
  return (
    <VirtualList
      role="list"
      aria-label={label}
      tabIndex={0}
      items={warnings}
      estimateSize={24}
      inset={6}
      className="h-auto max-h-44 rounded-lg border border-warning/35 bg-warning-surface"
      renderItem={({ file, line, ...problem }) => (
        <div role="listitem" className="flex gap-2.5 px-3 py-0.5 text-sm/5 select-text">
          <SeverityIcon severity="warning" className="mt-0.5" />
          <span className="min-w-0 flex-1 wrap-anywhere">{errorText(problem)}</span>
          {line !== undefined && (
            <span title={file} className="max-w-1/3 truncate font-mono text-muted">
              {file?.split(/[\\/]/).at(-1)}:{line}
            </span>
          )}
        </div>
      )}
    />
  )
}
