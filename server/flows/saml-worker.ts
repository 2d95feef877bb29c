import { parentPort, workerData } from 'node:worker_threads'
import { SAML, type SamlConfig } from '@node-saml/node-saml'
import { z } from 'zod'
import type { SamlAnswer } from './saml-answer.ts'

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

const { config, answer } = workerData as { config: SamlConfig; answer: string }
const { profile } = await new SAML(config).validatePostResponseAsync({ SAMLResponse: answer })
if (!profile) throw new Error('the answer names nobody')
const [{ SubjectConfirmation: confirmations }] = Assertion.parse(profile.getAssertion?.()).Assertion.Subject
parentPort!.postMessage({
  issuer: profile.issuer,
  nameId: profile.nameID,
  nameIdFormat: profile.nameIDFormat,
  attributes: z.record(z.string(), z.unknown()).default({}).parse(profile['attributes']),
  confirmations: confirmations.map(({ SubjectConfirmationData: [{ $: data }] }) => ({
    ...(data.Recipient !== undefined && { recipient: data.Recipient }),
    ...(data.InResponseTo !== undefined && { inResponseTo: data.InResponseTo }),
  })),
} satisfies SamlAnswer)
