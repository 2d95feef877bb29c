/** What is asked of a page or a browser that has just gone needs no answer: its end is told by other ways. */
export function ignoreGone(): void {}
