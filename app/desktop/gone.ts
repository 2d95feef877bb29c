/** Ignores the failure of a call to a page or browser that has just closed: its end is reported elsewhere. */
export function ignoreGone(): void {}
