// The fragment of a link is never sent to the server, so only a script in the browser can show the whole link.

const link = document.getElementById('link')
const copy = document.getElementById('copy')
link.value = location.href
link.addEventListener('focus', () => link.select())
copy.addEventListener('click', async () => {
  await navigator.clipboard.writeText(location.href)
  copy.textContent = 'Copied'
})
