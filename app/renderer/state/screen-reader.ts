import { create } from 'zustand'

/** Whether a screen reader has been running since the application started. */
export const useScreenReader = create(() => new URLSearchParams(location.search).has('reader'))
