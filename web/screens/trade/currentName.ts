/** Says beside the name on an older document what its customer or supplier is called today. */
export const currentNameText = (name: string): string => `الاسم الحالي: ${name}`

/** Both names in one text, for paper and workbooks. */
export const namesText = (name: string, current: string | null): string =>
  current ? `${name} (${currentNameText(current)})` : name
