/*
 * Lists the provisioners of a CA, starts sign-ins in the browser and gets public keys signed as
 * SSH user certificates. A certificate needs a one-time token, which comes either from a finished
 * sign-in or from a provisioner's password. The browser route takes two calls: the first stores a
 * sign-in under a new id, and the second takes it out by that id. Each call verifies the CA anew,
 * as no connection or authority is kept between calls.
 */
import { z } from 'zod'
import { newId } from '#core-model/ids'
import { RpcError } from '#rpc/errors'
import type { Params, Result } from '#rpc/methods'
import type { Area } from '../area.ts'
import { parsing } from '../keys/errors.ts'
import { publicLine } from '../keys/key-types.ts'
import { readPublicLine } from '../keys/public-line.ts'
import { readCertificate } from '../ssh/certificate.ts'
import { expectJson } from './http.ts'
import { findProvisioner, listProvisioners, type Provisioner, reachAuthority } from './authority.ts'
import { provisionerToken, type SshOptions } from './provisioner-token.ts'
import { beginSignIn, type SignIn } from './sign-in.ts'

/** How long a sign-in in the browser may take. */
const FLOW_MS = 10 * 60_000

const Signed = z.object({ crt: z.string() })

/** Short-lived certificates from a step-ca server. */
export function stepCa(): Area {
  // Started sign-ins by their flow id. An entry leaves when it is used or when its time is over,
  // and none survives a restart.
  const signIns = new Map<string, SignIn>()
  return {
    methods: {
      async 'stepca.provisioners'(address, { signal }) {
        const provisioners = await listProvisioners(await reachAuthority(address, signal))
        return { provisioners: provisioners.map(describe) }
      },
      async 'stepca.oidcStart'({ provisioner, redirectUri, ...address }, { signal }) {
        const found = await findProvisioner(await reachAuthority(address, signal), 'OIDC', provisioner)
        const signIn = await beginSignIn(found, redirectUri, signal)
        const flowId = newId()
        signIns.set(flowId, signIn)
        // Without `unref`, a forgotten sign-in would keep the process alive for ten minutes.
        // Deleting an id that was already used does nothing.
        setTimeout(() => signIns.delete(flowId), FLOW_MS).unref()
        return { flowId, authorizationUrl: signIn.authorizationUrl, state: signIn.state }
      },
      async 'stepca.sign'({ oidcFlow, ...request }, { signal }) {
        if (oidcFlow === undefined) return sign(request, undefined, signal)
        const signIn = signIns.get(oidcFlow)
        if (!signIn) throw new RpcError('NOT_FOUND', 'The sign-in took too long, or was used before')
        // Removed before anything is awaited, so two calls at once cannot share a sign-in. A
        // signing that fails uses it up too.
        signIns.delete(oidcFlow)
        return sign(request, signIn, signal)
      },
    },
  }
}

/**
 * Names each field instead of copying the object, so that the client secret and the encrypted key
 * stay in the core.
 */
function describe(provisioner: Provisioner): Result<'stepca.provisioners'>['provisioners'][number] {
  const { type, name } = provisioner
  if (type === 'JWK') return { type, name }
  return { type, name, clientId: provisioner.clientID, configurationEndpoint: provisioner.configurationEndpoint }
}

/** With the person's own sign-in if there is one, otherwise with the provisioner's password. */
async function sign(
  request: Omit<Params<'stepca.sign'>, 'oidcFlow'>,
  signIn: SignIn | undefined,
  signal: AbortSignal,
): Promise<Result<'stepca.sign'>> {
  const { password, oidcCode = '', principals, keyId, validForSec } = request
  const subject = readPublicLine(request.publicKey)
  const authority = await reachAuthority(request, signal)
  const options: SshOptions = {
    certType: 'user',
    keyID: keyId,
    principals,
    ...(validForSec !== undefined && { validBefore: `${validForSec}s` }),
  }
  // The password route builds a token that contains `options`, so these must be complete before
  // this runs. With a sign-in, the provisioner's name in the request is not looked up.
  const permission = async (): Promise<string> => {
    if (signIn) return signIn.finish(oidcCode, signal)
    if (!password) throw new RpcError('INVALID_PARAMS', 'The provisioner needs its password', { field: 'password' })
    const provisioner = await findProvisioner(authority, 'JWK', request.provisioner)
    return provisionerToken(authority, provisioner, password, options)
  }
  // The key is sent as its bare base64 blob. The options are the same object that went into the
  // token, so the two cannot differ.
  const question = { publicKey: subject.blob.toString('base64'), ott: await permission(), ...options }
  const { crt } = expectJson(Signed, await authority.ask('/ssh/sign', question))
  const blob = Buffer.from(crt, 'base64')
  // The certificate's line takes over the comment of the public key that was sent in.
  return parsing(() => ({ certificate: publicLine(blob, subject.comment), info: readCertificate(blob).info }))
}
