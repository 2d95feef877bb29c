import type { Session } from './devtools.ts'

const CATEGORY = 'disabled-by-default-devtools.timeline'

interface TraceEvent {
  name: string
  args: { data?: { frames?: { frame: string; processId?: number }[] } }
}

/** Ends the process that draws a frame of this page. Only the beginning of a trace says which one that is. */
export async function endRenderer(page: Session, frameId: string): Promise<void> {
  const events: TraceEvent[] = []
  // The published types know only texts in events.
  const stopCollecting = page.on(
    'Tracing.dataCollected',
    ({ value }: { value: unknown[] }) => void events.push(...(value as TraceEvent[])),
  )
  const { promise: complete, resolve } = Promise.withResolvers<unknown>()
  const stopWaiting = page.on('Tracing.tracingComplete', resolve)
  await page.send('Tracing.start', {
    traceConfig: { includedCategories: [CATEGORY], excludedCategories: ['*'] },
    transferMode: 'ReportEvents',
  })
  await page.send('Tracing.end')
  await complete
  stopCollecting()
  stopWaiting()
  const frames = events.flatMap(({ name, args }) =>
    name === 'TracingStartedInBrowser' ? (args.data?.frames ?? []) : [],
  )
  const pid = frames.find(({ frame }) => frame === frameId)?.processId
  if (pid) process.kill(pid, 'SIGKILL')
}
