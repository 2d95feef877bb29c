/** Whether a screen reader was running when the application started. */
export const hasScreenReader = (): boolean => new URLSearchParams(location.search).has('reader')
