import { errorLine } from '../../format/error-detail.ts'
import { shownName } from '#core-model/text/shown-name'
import { toast } from '../../kit/layers/toast.ts'

export function reportFailure(title: string, error: unknown): void {
  toast({ title, description: shownName(errorLine(error)), variant: 'error' })
}
