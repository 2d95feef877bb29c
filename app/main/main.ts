import { enableCompileCache } from 'node:module'

// Before the rest loads: 600 modules come up in half the time from the cache.
enableCompileCache()
await import('./shell/start.ts')
