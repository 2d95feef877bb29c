/*
 * Passes the `ca.*` channels on to the certificate authority service. Signing has an extra step:
 * the service gets a callback, calls it with a summary of the certificate, and `signQuestion`
 * turns that summary into the question for the person. Signing and trusting a host answer with
 * just the id of the new record.
 */
import type { Translator } from '#core-model/i18n/messages'
import { formatDuration } from '#core-model/notifications/notify-text'
import type { CertSignSummary } from '#services/credentials/certificate-authority'
import type { AppContainer } from '../container/container.ts'
import type { Question } from '../context/options.ts'
import type { Router } from '../ipc/router.ts'

/**
 * The person's own certificate authorities. The main process asks the person before one signs, so no page can do it
 * alone.
 */
export function registerCertificateAuthorityHandlers(router: Router, container: AppContainer): void {
  const { options } = container
  // Read again for each call, so the handlers don't hold on to one instance.
  const service = () => container.app.certificateAuthority

  router.handle('ca.make', async ({ keyId, maxValiditySec }) => {
    await service().makeAuthority(keyId, maxValiditySec)
  })
  router.handle('ca.remove', ({ keyId }) => service().removeAuthority(keyId))
  router.handle('ca.sign', async (request) => {
    // The question is built from the summary of the service and not from the request of the page.
    // The language is read when the question is asked, so a change applies at once.
    const approve = (summary: CertSignSummary) => container.confirm(signQuestion(summary, options.language.notify()))
    return { certificateId: (await service().sign(request, approve)).id }
  })
  router.handle('ca.trustHost', async ({ caKeyId, vaultId, hostPattern }) => ({
    knownHostId: (await service().trustAsHostCa(caKeyId, vaultId, hostPattern)).id,
  }))
}

/**
 * An empty value is spelled out, so that the person doesn't overlook it: no forced command reads
 * as "none" and no source address as "anywhere". The validity is converted to milliseconds, so
 * 3600 seconds become 3,600,000.
 */
function signQuestion(summary: CertSignSummary, tr: Translator): Question {
  const none = tr('confirm.caSign.none')
  const isHost = summary.certType === 'host'
  return {
    title: tr('confirm.caSign.title'),
    message: tr('confirm.caSign.message', { ca: summary.caLabel }),
    detail: tr(isHost ? 'confirm.caSign.hostDetail' : 'confirm.caSign.detail', {
      type: tr(isHost ? 'confirm.caSign.typeHost' : 'confirm.caSign.typeUser'),
      subject: `${summary.subjectLabel} (${summary.subjectFingerprintSha256})`,
      principals: summary.principals.join(', '),
      validity: formatDuration(summary.validitySec * 1000, tr),
      forceCommand: summary.forceCommand || none,
      sourceAddress: summary.sourceAddress || tr('confirm.caSign.anywhere'),
      extensions: summary.extensions.join(', ') || none,
    }),
    confirmLabel: tr('confirm.caSign.confirm'),
    cancelLabel: tr('confirm.cancel'),
  }
}
