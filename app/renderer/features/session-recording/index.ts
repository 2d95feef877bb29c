/*
 * Importing this module runs the registration of the recording feature.
 */
import { registerSessionRecording } from './register.tsx'

registerSessionRecording()
