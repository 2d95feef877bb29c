/*
 * Checks that German error texts come from both the connection and the error catalogue, and that a
 * code without a text falls back to a general sentence with the English message.
 */
import { expect, test } from 'vitest'
import { MainLanguage } from './language.ts'

test("errors are told in the person's language, whichever catalogue has their text", async () => {
  const language = new MainLanguage(() => ['de-AT'])
  // Without this wait the texts would still be English.
  await language.settled()
  const fault = { kind: 'CONNECTION_LOST', host: 'web' }
  expect(
    [
      { code: 'CONNECTION_LOST', details: { fault } },
      { code: 'FWD_BIND_IN_USE', details: { port: 8080 } },
      { code: 'NEWER', details: {} },
    ].map((error) => language.errorText({ message: 'in English', ...error })),
  ).toEqual(['Die Verbindung zu web ist abgebrochen', 'Port 8080 ist schon belegt', 'Unerwarteter Fehler: in English'])
})
