/** A note beside the name printed on an old document: what its customer or supplier is called today. */
export const currentNameText = (name: string): string => `الاسم الحالي: ${name}`

export const namesText = (name: string, current: string | null): string =>
  current ? `${name} (${currentNameText(current)})` : name
