/** Writes texts into the elements with these ids, where the page has them. */
export function fillPlaces(texts: Record<string, string>): void {
  for (const [id, text] of Object.entries(texts)) {
    const place = document.getElementById(id)
    if (place) place.textContent = text
  }
}
