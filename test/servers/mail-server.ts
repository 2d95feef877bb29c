/*
 * Runs an SMTP server that keeps the raw text of received messages in `mails`, in the order in
 * which they were completely read.
 */
import { once } from 'node:events'
import type { AddressInfo } from 'node:net'
import { SMTPServer } from 'smtp-server'
import { onTestFinished } from 'vitest'

/** Receives all mail. Stopped after the test. */
export async function startMailServer() {
  const mails: string[] = []
  const server = new SMTPServer({
    authOptional: true,
    // The library's built-in certificate has expired.
    disabledCommands: ['STARTTLS'],
    onData(stream, _, done) {
      // The sender gets its confirmation only from `done`, so a mail is in the list before its
      // sending succeeds.
      void stream.toArray().then((parts) => {
        mails.push(Buffer.concat(parts).toString())
        done()
      })
    },
  })
  const listener = server.listen(0, '127.0.0.1')
  await once(listener, 'listening')
  onTestFinished(() => server.close())
  return { mails, smtp: `smtp://127.0.0.1:${(listener.address() as AddressInfo).port}` }
}
