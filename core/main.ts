import { enablePrivateCompileCache } from '#rpc/compile-cache'

enablePrivateCompileCache()
const { run } = await import('./program.ts')
run()
