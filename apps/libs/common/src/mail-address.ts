/** Stricter than browsers, which accept addresses without an ending, such as "ana@club". */
export const isMailAddress = (text: string): boolean =>
  /^[^\s@,;<>()]+@[^\s@,;<>()]+\.[^\s@.,;<>()]{2,}$/.test(text);
