import { registerSessionRecording } from './register.ts'

registerSessionRecording()
