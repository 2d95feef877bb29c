// Shows the browser's own passkey dialog, and sends its response to the server, which returns the address to go to.

const { creates, options } = JSON.parse(document.getElementById('ceremony').textContent)
const notice = document.getElementById('notice')
const [start, cancel] = [document.getElementById('start'), document.getElementById('cancel')]

/**
 * Posts to the page's own address, whose path already holds the state. A response without `next`
 * counts as a failure.
 */
async function send(answer) {
  const response = await fetch(location.href, {
    method: 'POST',
    headers: { 'content-type': 'application/json' },
    body: JSON.stringify(answer),
  })
  const { next, message } = await response.json()
  if (!next) throw new Error(message)
  // Replaces the history entry, so the back button does not return to a used ceremony.
  location.replace(next)
}

/**
 * The start button is enabled again only after a failure; after success the page is being left.
 */
async function attempt(act, failure) {
  start.disabled = true
  notice.textContent = ''
  try {
    await act()
  } catch (error) {
    // The browser's messages describe technical causes.
    notice.textContent = error instanceof DOMException ? failure : error.message
    start.disabled = false
  }
}

start.addEventListener('click', () =>
  attempt(async () => {
    // The JSON forms carry binary values as base64url text, which these parsers turn into the
    // buffers that the browser expects.
    const credential = creates
      ? await navigator.credentials.create({ publicKey: PublicKeyCredential.parseCreationOptionsFromJSON(options) })
      : await navigator.credentials.get({ publicKey: PublicKeyCredential.parseRequestOptionsFromJSON(options) })
    await send({ credential: credential.toJSON() })
  }, 'The passkey was not used. Try again.'),
)
cancel.addEventListener('click', () => attempt(() => send({}), 'Close this window and return to Velmarch.'))
