/**
 * What counts as an email address, in forms and on the server. Quoted names are refused, since a mail program could read
 * them as another address.
 */
export const EMAIL_RE =
  /^(?=.{3,320}$)(?!\.)(?:\.?[\p{L}\p{M}\p{N}!#$%&'*+/=?^_`{|}~-])+@(?:[\p{L}\p{N}][\p{L}\p{M}\p{N}-]*\.)+[\p{L}\p{N}][\p{L}\p{M}\p{N}-]*$/u
