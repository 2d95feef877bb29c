/** For the process that serves the windows; `npm start` has them in `package.json`. */
export const MAIN_FLAGS = [
  // New objects are collected in pieces of 4 MB, not 16, so that no collection holds up a key press for 50 ms. The
  // process also takes 20 MB less.
  '--max-semi-space-size=4',
  // A company's own certificate authority is known to the computer, not to Node.js.
  '--use-system-ca',
  // Freed memory is returned through an interface that Node.js calls experimental.
  '--disable-warning=ExperimentalWarning',
]
