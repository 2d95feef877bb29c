// Part of a link never leaves the browser, so that only the browser can show it whole.

const link = document.getElementById('link')
const copy = document.getElementById('copy')
link.value = location.href
link.addEventListener('focus', () => link.select())
copy.addEventListener('click', async () => {
  await navigator.clipboard.writeText(location.href)
  copy.textContent = 'Copied'
})
