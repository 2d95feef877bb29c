/** The members of the global object `velmarch` that a page gets. */
export const VELMARCH_BRIDGE_KEYS = ['invoke', 'send', 'on', 'platform', 'pathForFile'] as const
