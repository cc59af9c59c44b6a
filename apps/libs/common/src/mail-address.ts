/** A browser takes an address without its end, which reaches nobody. */
export const isMailAddress = (text: string): boolean =>
  /^[^\s@,;<>()]+@[^\s@,;<>()]+\.[^\s@.,;<>()]{2,}$/.test(text);
