/** A V whose right arm is a terminal's cursor, on a tile. */
export const BRAND_MARK_SVG = brandMark(1)

/** With a larger emblem that is still recognizable at text size. */
export const BRAND_MARK_SMALL_SVG = brandMark(1.3)

function brandMark(emblemScale: number): string {
  return `<svg xmlns="http://www.w3.org/2000/svg" viewBox="0 0 1024 1024" role="img" aria-label="Velmarch">
<title>Velmarch</title>
<linearGradient id="tile" x2="0" y2="1"><stop stop-color="#3b78ea"/><stop offset="1" stop-color="#1c449c"/></linearGradient>
<rect width="1024" height="1024" rx="232" fill="url(#tile)"/>
<g transform="translate(512 512) scale(${emblemScale})" fill="none" stroke-width="96" stroke-linecap="round" stroke-linejoin="round">
<path d="M-200-180 0 200 84 40" stroke="#fff"/>
<path d="m156-96 44-84" stroke="#7ff0dc"/>
</g>
</svg>`
}
