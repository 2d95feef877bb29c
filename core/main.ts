import { enablePrivateCompileCache } from '#rpc/compile-cache'
import { returnMemoryWhenIdle } from '#rpc/idle-memory'

// Set by the script that starts the core, and not meant for the programs that it starts.
if (process.env['MALLOC_MMAP_THRESHOLD_'] === '131072') delete process.env['MALLOC_MMAP_THRESHOLD_']
enablePrivateCompileCache()
const { run } = await import('./program.ts')
returnMemoryWhenIdle()
run()
