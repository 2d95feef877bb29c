/*
 * Importing this module registers the profile overlay as a side effect.
 */
import { registerOverlay } from '../../frame/registry.ts'
import { ProfileOverlay } from './ProfileOverlay.tsx'

registerOverlay({ id: 'profile', order: 1001, component: ProfileOverlay })
