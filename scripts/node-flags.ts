/**
 * For the process that serves the windows; `npm start` has them in `package.json`. New objects are collected in pieces
 * of 4 MB, not 16, so that no collection holds up a key press for 50 ms. The process also takes 20 MB less.
 */
export const MAIN_FLAGS = ['--max-semi-space-size=4']
