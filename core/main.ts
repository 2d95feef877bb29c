import { enableCompileCache } from 'node:module'

// Must be on before the rest loads: it halves the start.
enableCompileCache()
const { run } = await import('./program.ts')
run()
