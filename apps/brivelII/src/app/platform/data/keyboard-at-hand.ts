/** With a mouse there are keys, too. On a phone a field that takes the focus covers half the screen with a keyboard. */
export const typesWithKeys = () => matchMedia('(hover: hover) and (pointer: fine)').matches;
