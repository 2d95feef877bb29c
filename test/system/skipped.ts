import type { Reporter, TestModule } from 'vitest/node'

/** Lists the skipped tests at the end of a run, since its summary only counts them. */
export default class SkippedTests implements Reporter {
  onTestRunEnd(modules: readonly TestModule[]): void {
    const skipped = modules.flatMap(({ children, relativeModuleId }) =>
      [...children.allTests('skipped')].map(({ fullName }) => `  ${relativeModuleId} > ${fullName}`),
    )
    if (skipped.length > 0 && process.getuid?.() !== 0)
      console.log(`\nSkipped, since only root can run them:\n${skipped.join('\n')}`)
  }
}
