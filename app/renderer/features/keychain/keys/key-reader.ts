/*
 * Keeps what is known about a key being imported and offers the methods that change it. Text and
 * files are sorted into a private source or a public half, and the main process parses them. A
 * counter discards outdated answers from inspect.
 */
import { useRef, useState } from 'react'
import { useTranslation } from 'react-i18next'
import type { InvokeAnswer } from '#contract/ipc/invoke'
import { isVelmarchError, messageOf } from '#core-model/errors'
import { isPublicKeyLine, publicKeyBody } from '#core-model/keys/public-key-line'
import { invoke } from '../../../bridge.ts'
import { useMounted } from '../../../kit/mounted.ts'
import { isBlank } from '../../../validation/fields.ts'

export type KeyReader = ReturnType<typeof useKeyReader>

type KeySource = { data: string } | { filePath: string }

interface Reading {
  /**
   * Set for private keys only; a public key goes to publicHalf and leaves the source alone.
   */
  source?: KeySource
  /** The name of the chosen file. */
  fileName?: string
  publicHalf?: { name: string; line: string }
  parsed?: InvokeAnswer<'keys.parse'>
  parseError?: string
  isEncrypted: boolean
  passphrase: string
  isPassphraseWrong: boolean
}

const NOTHING_READ: Reading = { isEncrypted: false, passphrase: '', isPassphraseWrong: false }
/** A shorter single line is an accidental key press. */
const SHORTEST_PASTE = 20

/** Reads a private key and its public key from texts and files, and has the main process analyse them. */
export function useKeyReader() {
  const { t } = useTranslation('keychain')
  const [reading, setReading] = useState(NOTHING_READ)
  // Only the answer to the latest request counts.
  const latest = useRef(0)
  const isMounted = useMounted()
  function change(some: Partial<Reading>) {
    // React would keep the update of an unmounted editor, and with it the key and its passphrase, until the next
    // render.
    if (isMounted.current) setReading((before) => ({ ...before, ...some }))
  }
  const failureOf = (error: unknown): Partial<Reading> =>
    passphraseFailure(error) ?? { parseError: t('import.parseFailed', { message: messageOf(error) }) }

  // Parses the source with the passphrase of the current render. If a newer turn begins while
  // request 4 is pending, the counter reads 5 and answer 4 is dropped.
  async function inspect(source: KeySource) {
    const turn = ++latest.current
    change({ parseError: undefined, isPassphraseWrong: false })
    const found = await invoke('keys.parse', { ...source, passphrase: reading.passphrase || undefined }).then(
      (parsed) => ({ parsed, isEncrypted: parsed.encrypted }),
      (error: unknown) => ({ parsed: undefined, ...failureOf(error) }),
    )
    if (turn === latest.current) change(found)
  }

  // Replaces the private key but keeps the public half and the passphrase, so the two halves can
  // arrive in either order. Raising the counter drops any pending answer about the previous
  // source.
  function takePrivate(source: KeySource, known?: Partial<Reading>) {
    latest.current++
    setReading(({ publicHalf, passphrase }) => ({ ...NOTHING_READ, publicHalf, passphrase, source, ...known }))
  }

  async function takeFile(filePath: string) {
    const fileName = filePath.replace(/^.*[/\\]/s, '')
    try {
      // No passphrase is sent. A file refused for that reason still becomes the source, marked as
      // encrypted, so that the passphrase can be tried later.
      const parsed = await invoke('keys.parse', { filePath })
      if (parsed.kind === 'public') change({ publicHalf: { name: fileName, line: parsed.publicKey } })
      else takePrivate({ filePath }, { fileName, parsed, isEncrypted: parsed.encrypted })
    } catch (error) {
      if (passphraseFailure(error)) takePrivate({ filePath }, { fileName, isEncrypted: true })
      else change(failureOf(error))
    }
  }

  async function takeFiles(paths: readonly string[]) {
    // One at a time, so that with several private keys the last in the list wins, not the one
    // answered last.
    for (const path of paths) await takeFile(path)
  }

  const { source, parsed, publicHalf, passphrase } = reading
  // A mismatch needs both public parts; while one is missing, as with a locked key, it is false.
  return {
    ...reading,
    isMismatch: Boolean(
      parsed?.publicKey && publicHalf && publicKeyBody(parsed.publicKey) !== publicKeyBody(publicHalf.line),
    ),
    takeFiles,

    chooseFiles: () =>
      invoke('dialog.openFile', { title: t('import.chooseFiles'), multiSelections: true, startIn: 'ssh' }).then(
        ({ canceled, paths }) => takeFiles(canceled ? [] : paths),
        (error: unknown) => change({ parseError: messageOf(error) }),
      ),

    takeText(text: string): void {
      if (isBlank(text) || (text.length < SHORTEST_PASTE && !text.includes('\n'))) return
      if (isPublicKeyLine(text))
        return change({ publicHalf: { name: t('import.publicPasted'), line: text.trim().split(/\r?\n/)[0]! } })
      // Must come before inspect, which takes the newest turn; the other way round, its answer
      // would be dropped.
      takePrivate({ data: text })
      void inspect({ data: text })
    },

    typePassphrase: (text: string): void => {
      // A pending answer about the previous passphrase would mark this one as wrong.
      if (passphrase !== '') latest.current++
      change({ passphrase: text, isPassphraseWrong: false })
    },

    tryPassphrase(): void {
      if (source && passphrase !== '') void inspect(source)
    },

    /** Shows a wrong passphrase at its field. Rethrows any other error. */
    takeRefusal: (error: unknown): undefined => {
      const failure = passphraseFailure(error)
      if (!failure) throw error
      change(failure)
    },

    startOver(): void {
      // Keeps a pending inspect answer from refilling the emptied state.
      latest.current++
      setReading(NOTHING_READ)
    },
  }
}

/**
 * Returns undefined for errors that have nothing to do with the passphrase, so callers can fall
 * back to their own handling. A missing passphrase marks the key as encrypted but not the
 * passphrase as wrong.
 */
function passphraseFailure(error: unknown): Partial<Reading> | undefined {
  const isPassphraseWrong = isVelmarchError(error, 'KEY_PASSPHRASE_WRONG')
  return isPassphraseWrong || isVelmarchError(error, 'KEY_PASSPHRASE_REQUIRED')
    ? { isEncrypted: true, isPassphraseWrong }
    : undefined
}
