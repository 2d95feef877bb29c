/*
 * Gets certificates for a key from a Step CA server and attaches them to the key. A renewal checks
 * the key and its vault, obtains approval of the server if the vault is shared, then proves who
 * the person is with a password or a sign-in in the browser, and at last requests the signature.
 * Approvals are kept in the local store under the id of the key; setting up a server stores one,
 * and renewals compare against it and update it.
 */
import { z } from 'zod'
import { errorWithText } from '#core-model/error-text'
import { isSharedVault } from '#core-model/records/approvals'
import { isStepCaUrl, normalizeRootFingerprint } from '#core-model/keys/certificates'
import type { SshKey } from '#core-model/keys/credentials'
import type { Vault } from '#core-model/records/entities'
import { internalError, isVelmarchError } from '#core-model/errors'
import type { CoreClient } from '#rpc/client'
import type { VelmarchApp } from '#services/app'
import { accountPeople } from '#services/account/people'
import { policyOfVault } from '#services/vaults/vault-policy'
import { assertWritable, getVault } from '#services/vaults/vault-rules'
import type { AppContainer } from '../container/container.ts'
import type { Question } from '../context/options.ts'
import type { Router } from '../ipc/router.ts'
import type { ShellDeps } from './shell-deps.ts'
import { startLoopbackRedirect } from '../account/loopback.ts'

const STEP_CA_APPROVALS_META = 'stepCa.approved'
/**
 * 300,000 ms are 5 minutes: the time the person has to finish signing in in the browser.
 */
const OIDC_WAIT_MS = 300_000

/** The server that the person has approved for a key. Its sign-in host (`idpHost`) is learned at the first use. */
const Approval = z.object({
  url: z.string(),
  rootFingerprint: z.string(),
  provisioner: z.string(),
  provisionerType: z.string(),
  idpHost: z.string().nullish(),
})
type Approval = z.infer<typeof Approval>
type StepCa = NonNullable<SshKey['stepCa']>

/**
 * Short-lived certificates for a key. In a shared vault, another member may have chosen the server: so the person has
 * to approve it.
 */
export function registerStepCaHandlers(router: Router, container: AppContainer, shell: ShellDeps): void {
  const people = accountPeople(() => container.app.account)

  router.handle('stepca.provisioners', async ({ caUrl, rootFingerprint: typed }) => {
    const rootFingerprint = normalizeRootFingerprint(typed)
    if (!rootFingerprint || !isStepCaUrl(caUrl)) throw errorWithText('VALIDATION_caAddress')
    try {
      return await (await container.core()).request('stepca.provisioners', { caUrl: caUrl.trim(), rootFingerprint })
    } catch (error) {
      // A wrong root certificate gets its own message, as the person can correct the fingerprint.
      // Other failures, including one to get the core, are reported as an unavailable server.
      if (isVelmarchError(error, 'HOSTKEY_REJECTED')) throw errorWithText('HOSTKEY_REJECTED_caRoot')
      throw errorWithText('UNAVAILABLE_ca')
    }
  })

  router.handle('stepca.setup', async ({ keyId, config }) => {
    const { stepCa } = await container.app.certificateAuthority.setStepCa(keyId, config)
    // Whoever sets up the server has thereby approved it, so their first renewal does not ask
    // about it. If the returned key has no `stepCa`, nothing is stored and an earlier approval
    // stays.
    if (stepCa) await approve(container.app, keyId, Approval.parse(stepCa))
  })

  router.handle('stepca.renew', async ({ keyId, password }) => {
    const { app } = container
    const key = await app.entities.require(keyId)
    if (key.type !== 'key' || !key.stepCa)
      throw internalError('VALIDATION', 'This key has no Step CA to get certificates from')
    const vault = await getVault(app, key.vaultId)
    assertWritable(vault)
    // Throws while the team's policies are unknown.
    policyOfVault(app.entities.context, vault)

    const core = await container.core()
    const { stepCa, publicKey, label } = key
    // In a vault that is not shared nobody is asked, and the null makes `signIn` skip its
    // comparison of hosts.
    const idpHost = isSharedVault(vault) ? await approvedIdpHost(core, key, stepCa, vault) : null
    if (stepCa.provisionerType === 'JWK' && !password)
      throw errorWithText('VALIDATION_caPassword', { field: 'password' })
    const proof = stepCa.provisionerType === 'JWK' ? { password } : await signIn(core, stepCa, idpHost)
    // Here `keyId` is the key's label, as the name inside the certificate request, and not the id
    // of the record that `attachIssued` needs below.
    const request = { ...provisionerOf(stepCa), ...proof, publicKey, principals: stepCa.principals, keyId: label }
    const saved = await app.certificateAuthority.attachIssued(keyId, await core.request('stepca.sign', request))
    return { certificateId: saved.id, validBefore: saved.validBefore }
  })

  // Returns the sign-in host that the person has approved, or null if the provisioner is not of
  // type OIDC. Throws if the person declines, before any password or sign-in is used.
  async function approvedIdpHost(core: CoreClient, key: SshKey, stepCa: StepCa, vault: Vault): Promise<string | null> {
    const idpHost = stepCa.provisionerType === 'OIDC' ? await idpHostOf(core, stepCa) : null
    const now = Approval.parse({ ...stepCa, idpHost })
    const before = (await approvals(container.app))[key.id]
    // Each field has to equal the approved one, but a field that was undefined then also passes.
    // After a setup without `idpHost`, the first renewal thus accepts `idp.example` without a
    // question and stores it below; if the host is `other.example` next time, the person is asked.
    // With no earlier approval, the first field already fails.
    const isApproved = Approval.keyof().options.every(
      (field) => before && [undefined, now[field]].includes(before[field]),
    )
    if (!isApproved && !(await container.confirm(await question(key, vault, now, before))))
      throw errorWithText('CANCELLED')
    // Also runs if nothing was asked, since this is where a sign-in host learned just now is
    // stored.
    await approve(container.app, key.id, now)
    return idpHost
  }

  async function question(key: SshKey, vault: Vault, now: Approval, before?: Approval): Promise<Question> {
    const tr = container.options.language.notify()
    const ca = hostOf(now.url)
    const names = { ca, idp: now.idpHost ?? '', vault: vault.name }
    const lines = [tr(now.idpHost ? 'confirm.stepCa.detailOidc' : 'confirm.stepCa.detailJwk', names)]
    // Added only if somebody else was the last to change the key. A key that does not say who
    // changed it gets neither line.
    if (key.updatedBy && key.updatedBy !== (await people.me())) {
      const who = (await people.name(key.updatedBy)) ?? tr('confirm.stepCa.anotherMember')
      lines.push(tr('confirm.stepCa.changedBy', { who }), tr('confirm.stepCa.claim'))
    }
    // An earlier approval that no longer matches is named, so the person can see that the server
    // or its sign-in has changed.
    if (before) lines.push(tr('confirm.stepCa.before', { ca: hostOf(before.url) }))
    return {
      title: tr('confirm.stepCa.title'),
      message: tr('confirm.stepCa.message', { key: key.label, ca }),
      detail: lines.join('\n'),
      confirmLabel: tr('confirm.stepCa.confirm'),
      cancelLabel: tr('confirm.cancel'),
    }
  }

  async function signIn(core: CoreClient, stepCa: StepCa, idpHost: string | null) {
    // Has to run before the flow starts, because the core needs the redirect address to build the
    // sign-in page.
    const listener = await startLoopbackRedirect()
    try {
      const { redirectUri } = listener
      const flow = await core.request('stepca.oidcStart', { ...provisionerOf(stepCa), redirectUri })
      const host = hostOf(flow.authorizationUrl)
      // The approved host came from the provisioner's configuration endpoint, while the page to
      // open comes from a separate answer. The two must agree before the browser opens.
      if (idpHost !== null && host !== idpHost) throw errorWithText('VALIDATION_caSignIn', { host, idpHost })
      await shell.openExternal(listener.expect({ state: flow.state, page: flow.authorizationUrl }))
      return { oidcFlow: flow.flowId, oidcCode: await listener.waitForCode(OIDC_WAIT_MS) }
    } finally {
      // Also reached after a refused host or a wait that ran out, so the listener never outlives
      // the attempt.
      listener.close()
    }
  }
}

/**
 * Asks the server for its provisioners and picks the one with this name that is of type OIDC. Its
 * own name is left out of the request, which needs only the address and the fingerprint.
 */
async function idpHostOf(core: CoreClient, stepCa: StepCa): Promise<string> {
  const { provisioner, ...server } = provisionerOf(stepCa)
  const { provisioners } = await core.request('stepca.provisioners', server)
  const address = provisioners.find(({ type, name }) => type === 'OIDC' && name === provisioner)?.configurationEndpoint
  if (!address) throw errorWithText('VALIDATION_caSignInMissing', { provisioner })
  return hostOf(address)
}

/**
 * Gives an empty record if nothing has been stored yet. One entry that does not fit is enough to
 * make the whole record count as unreadable.
 */
async function approvals({ store }: VelmarchApp): Promise<Record<string, Approval>> {
  // If the stored approvals are unreadable, the person is asked again.
  return z.record(z.string(), Approval).safeParse(await store.meta.get(STEP_CA_APPROVALS_META)).data ?? {}
}

async function approve(app: VelmarchApp, keyId: string, approval: Approval): Promise<void> {
  // The new entry comes last and so replaces an older one for the same key, while those of other
  // keys are kept.
  await app.store.meta.set(STEP_CA_APPROVALS_META, { ...(await approvals(app)), [keyId]: approval })
}

const provisionerOf = ({ url, rootFingerprint, provisioner }: StepCa) => ({ caUrl: url, rootFingerprint, provisioner })

const hostOf = (address: string): string => URL.parse(address)?.host ?? address
