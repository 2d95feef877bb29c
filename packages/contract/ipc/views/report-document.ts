import { z } from 'zod'
import { boundedText } from '#core-model/text/bounded-text'

const texts = (max: number, length: number) => z.array(boundedText(length)).max(max)

/** A report with translated texts, ready to be printed. */
export const ReportDocument = z.object({
  title: boundedText(512),
  subtitle: boundedText(1024),
  notes: texts(32, 4096),
  header: texts(64, 512),
  rows: z.array(z.object({ cells: texts(64, 8192), highlight: z.boolean() })).max(50_000),
})
export type ReportDocument = z.infer<typeof ReportDocument>
