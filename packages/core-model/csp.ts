/**
 * The content security policy for the application's windows. Previews of remote files use a URL scheme of their own.
 */
export const CSP_DIRECTIVES = {
  'default-src': "'self'",
  'script-src': "'self'",
  'style-src': "'self' 'unsafe-inline'",
  'img-src': "'self' data: velmarch-preview:",
  'media-src': 'velmarch-preview:',
  'connect-src': "'self'",
  'object-src': "'none'",
  'frame-ancestors': "'none'",
} as const

export const RENDERER_CSP = Object.entries(CSP_DIRECTIVES)
  .map(([name, sources]) => `${name} ${sources}`)
  .join('; ')
