/** Accepts 3 to 50 Arabic or Latin letters, digits, underscores, dots and hyphens. */
export function isUserName(text: string): boolean {
  return /^[\u0600-\u06FF\u0750-\u077F\u08A0-\u08FF\w.-]{3,50}$/.test(text)
}
