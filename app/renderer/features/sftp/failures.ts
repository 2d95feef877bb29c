import { errorLine } from '../../format/error-detail.ts'
import { shownName } from '../../format/file-name.ts'
import { toast } from '../../kit/layers/toast.ts'

export function reportFailure(title: string, error: unknown): void {
  toast({ title, description: shownName(errorLine(error)), variant: 'error' })
}
