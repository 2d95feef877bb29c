/*
 * Importing this module registers the connect feature, as a side effect.
 */
import { registerConnectFeature } from './register.ts'

registerConnectFeature()
