// Clubs store colours as "#rrggbb", as "#rrggbbaa" with opacity, or as "rgb(r, g, b)".

type Channels = [red: number, green: number, blue: number];

/** The red, green and blue of a colour, or undefined if the text isn't a colour. This keeps other texts out of styles. */
export function parseColour(colour: string | undefined): Channels | undefined {
  const text = colour?.trim() ?? '';
  const hex = /^#([\da-f]{2})([\da-f]{2})([\da-f]{2})(?:[\da-f]{2})?$/i.exec(text);
  if (hex) return [hex[1], hex[2], hex[3]].map((part) => parseInt(part ?? '', 16)) as Channels;

  const rgb = /^rgba?\((\d{1,3}),\s*(\d{1,3}),\s*(\d{1,3})(?:,\s*[\d.]+)?\)$/.exec(text);
  const channels = rgb?.slice(1, 4).map(Number) as Channels | undefined;
  return channels?.every((channel) => channel <= 255) ? channels : undefined;
}

/** The colour as "#rrggbb", without its opacity. A text that isn't a colour is returned unchanged. */
export function toHexColour(colour: string): string {
  const channels = parseColour(colour);
  if (!channels) return colour;
  return `#${channels.map((channel) => channel.toString(16).padStart(2, '0')).join('')}`;
}

/** How bright a colour looks to people, from 0 to 1. */
function luminance(channels: Channels): number {
  const [red, green, blue] = channels.map((channel) => {
    const part = channel / 255;
    return part <= 0.04045 ? part / 12.92 : ((part + 0.055) / 1.055) ** 2.4;
  }) as Channels;
  return 0.2126 * red + 0.7152 * green + 0.0722 * blue;
}

/** The contrast between two colours, from 1 (the same) to 21 (black on white). Text needs at least 4.5. */
export function contrastRatio(one: string, other: string): number {
  const [first, second] = [parseColour(one), parseColour(other)];
  if (!first || !second) return 1;
  const [dark, light] = [luminance(first), luminance(second)].sort((a, b) => a - b) as [number, number];
  return (light + 0.05) / (dark + 0.05);
}

/** Whether a colour is neither white, black nor grey. */
export function isColourful(colour: string): boolean {
  const channels = parseColour(colour);
  return !!channels && Math.max(...channels) - Math.min(...channels) >= 32;
}

/** The chosen text colour if people can read it on this background. If not, the design uses black or white. */
export function readableTextColour(
  text: string | undefined,
  background: string | undefined,
): string | undefined {
  return text && background && contrastRatio(text, background) >= 4.5 ? toHexColour(text) : undefined;
}

export const contrastingTextColour = (colour: string) => (lightOrDark(colour) === 'light' ? '#333' : '#fff');

/** Whether black text is easier to read on a colour ("light"), or white text ("dark"). */
export function lightOrDark(colour: string): 'light' | 'dark' {
  const channels = parseColour(colour);
  return channels && luminance(channels) < 0.179 ? 'dark' : 'light';
}

/** The text if it is a colour that may be used in a style, such as "#fff" or "red", and undefined for any other text. */
export const safeColour = (text: string | undefined): string | undefined =>
  /^#[0-9a-f]{3,8}$|^rgba?\([\d., %/]+\)$|^[a-z]+$/i.test(text?.trim() ?? '') ? text?.trim() : undefined;
