import { registerSnippetsFeature } from './register.ts'

registerSnippetsFeature()
