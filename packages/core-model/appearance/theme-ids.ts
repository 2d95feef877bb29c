/** The application's colour themes. Each has a light and a dark palette. */
export const APP_THEME_IDS = ['velmarch', 'arctic', 'solar', 'graphite', 'forest', 'contrast'] as const
export type AppThemeId = (typeof APP_THEME_IDS)[number]
