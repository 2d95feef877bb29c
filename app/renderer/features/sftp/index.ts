import { registerSftpFeature } from './register.ts'

registerSftpFeature()
