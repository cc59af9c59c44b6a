// Colours as clubs store them: "#rrggbb", the same with two digits of opacity, or "rgb(r, g, b)".

type Channels = [red: number, green: number, blue: number];

/** Nothing for a text that names no colour, so that it never reaches a style. */
export function parseColour(colour: string | undefined): Channels | undefined {
  const text = colour?.trim() ?? '';
  const hex = /^#([\da-f]{2})([\da-f]{2})([\da-f]{2})(?:[\da-f]{2})?$/i.exec(text);
  if (hex) return [hex[1], hex[2], hex[3]].map((part) => parseInt(part ?? '', 16)) as Channels;

  const rgb = /^rgba?\((\d{1,3}),\s*(\d{1,3}),\s*(\d{1,3})(?:,\s*[\d.]+)?\)$/.exec(text);
  const channels = rgb?.slice(1, 4).map(Number) as Channels | undefined;
  return channels?.every((channel) => channel <= 255) ? channels : undefined;
}

/** "#rrggbb", without opacity; a text that names no colour stays as it is. */
export function toHex(colour: string): string {
  const channels = parseColour(colour);
  if (!channels) return colour;
  return `#${channels.map((channel) => channel.toString(16).padStart(2, '0')).join('')}`;
}

/** How bright people see it, from 0 to 1. */
function luminance(channels: Channels): number {
  const [red, green, blue] = channels.map((channel) => {
    const part = channel / 255;
    return part <= 0.04045 ? part / 12.92 : ((part + 0.055) / 1.055) ** 2.4;
  }) as Channels;
  return 0.2126 * red + 0.7152 * green + 0.0722 * blue;
}

/** From 1 (the same) to 21 (black on white). Text needs 4.5. */
export function contrast(one: string, other: string): number {
  const [first, second] = [parseColour(one), parseColour(other)];
  if (!first || !second) return 1;
  const [dark, light] = [luminance(first), luminance(second)].sort((a, b) => a - b) as [number, number];
  return (light + 0.05) / (dark + 0.05);
}

/** Neither white nor black, nor a grey between them. */
export function isColourful(colour: string): boolean {
  const channels = parseColour(colour);
  return !!channels && Math.max(...channels) - Math.min(...channels) >= 32;
}

/** The text colour that somebody chose, where people can read it; else the look takes black or white. */
export function readableTextColour(
  text: string | undefined,
  background: string | undefined,
): string | undefined {
  return text && background && contrast(text, background) >= 4.5 ? toHex(text) : undefined;
}

/** What reads on the colour. */
export const contrastingTextColour = (colour: string) => (lightOrDark(colour) === 'light' ? '#333' : '#fff');

/** Black reads better on a light colour, white on a dark one. */
export function lightOrDark(colour: string): 'light' | 'dark' {
  const channels = parseColour(colour);
  return channels && luminance(channels) < 0.179 ? 'dark' : 'light';
}

/** A colour that may stand in a style, also by its name; nothing for any other text. */
export const safeColour = (text: string | undefined): string | undefined =>
  /^#[0-9a-f]{3,8}$|^rgba?\([\d., %/]+\)$|^[a-z]+$/i.test(text?.trim() ?? '') ? text?.trim() : undefined;
