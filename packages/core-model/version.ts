/** The version of the application, its core and the account server, which are released together. */
export const VERSION = '1.0.0'
