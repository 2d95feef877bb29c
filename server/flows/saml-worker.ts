/*
 * Validates SAML responses in a worker thread, so the thread that posts the tasks does not do this
 * work itself. Each message brings a library configuration and an encoded answer; `read` turns
 * them into plain data, which goes back as `said`, while a failure goes back as `error`. Results
 * do not name their task, so a sender with two tasks open could not tell them apart by the
 * message.
 */
import { parentPort } from 'node:worker_threads'
import { SAML } from '@node-saml/node-saml'
import { z } from 'zod'
import { messageOf } from '#core-model/errors'
import type { SamlAnswer, SamlResult, SamlTask } from './saml-answer.ts'

/**
 * Tuples demand exactly one subject and one data element per confirmation; any other shape makes
 * `parse` throw, which ends the task as an error.
 */
const Assertion = z.object({
  Assertion: z.object({
    Subject: z.tuple([
      z.object({
        SubjectConfirmation: z.array(
          z.object({
            SubjectConfirmationData: z.tuple([
              z.object({ $: z.object({ Recipient: z.string().optional(), InResponseTo: z.string().optional() }) }),
            ]),
          }),
        ),
      }),
    ]),
  }),
})

const say = (message: SamlResult | 'ready') => parentPort!.postMessage(message)

parentPort!.on('message', (task: SamlTask) => {
  read(task).then(
    (said) => say({ said }),
    (error: unknown) => say({ error: messageOf(error) }),
  )
})
say('ready')

async function read({ config, answer }: SamlTask): Promise<SamlAnswer> {
  const { profile } = await new SAML(config).validatePostResponseAsync({ SAMLResponse: answer })
  if (!profile) throw new Error('the answer names nobody')
  const [{ SubjectConfirmation: confirmations }] = Assertion.parse(profile.getAssertion?.()).Assertion.Subject
  return {
    issuer: profile.issuer,
    nameId: profile.nameID,
    nameIdFormat: profile.nameIDFormat,
    attributes: z.record(z.string(), z.unknown()).default({}).parse(profile['attributes']),
    confirmations: confirmations.map(({ SubjectConfirmationData: [{ $: data }] }) => ({
      ...(data.Recipient !== undefined && { recipient: data.Recipient }),
      ...(data.InResponseTo !== undefined && { inResponseTo: data.InResponseTo }),
    })),
  }
}
