/** Sets the texts of elements by their ids. Missing elements are skipped. */
export function setElementTexts(texts: Record<string, string>): void {
  for (const [id, text] of Object.entries(texts)) {
    const place = document.getElementById(id)
    if (place) place.textContent = text
  }
}
