/*
 * Enables the compile cache before importing the program, which a static import would load first.
 */
import { enablePrivateCompileCache } from '#rpc/compile-cache'
import { returnMemoryWhenIdle } from '#rpc/idle-memory'

enablePrivateCompileCache()
const { run } = await import('./program.ts')
returnMemoryWhenIdle()
run()
