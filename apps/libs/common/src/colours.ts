// Clubs store colours as "#rrggbb", as "#rrggbbaa" with opacity, or as "rgb(r, g, b)".

type Channels = [red: number, green: number, blue: number];

/** The red, green and blue of a colour, or undefined if the text isn't a colour. This keeps other texts out of styles. */
export function parseColour(colour: string | undefined): Channels | undefined {
  const text = colour?.trim() ?? '';
  return parseHexColour(text) ?? parseRgbColour(text);
}

function parseHexColour(text: string): Channels | undefined {
  const match = /^#([\da-f]{2})([\da-f]{2})([\da-f]{2})(?:[\da-f]{2})?$/i.exec(text);
  return match?.slice(1, 4).map((digits) => parseInt(digits, 16)) as Channels | undefined;
}

function parseRgbColour(text: string): Channels | undefined {
  const match = /^rgba?\((\d{1,3}),\s*(\d{1,3}),\s*(\d{1,3})(?:,\s*[\d.]+)?\)$/.exec(text);
  const channels = match?.slice(1, 4).map(Number) as Channels | undefined;
  const isValid = channels?.every((channel) => channel <= 255);
  return isValid ? channels : undefined;
}

/** The colour as "#rrggbb", without its opacity. A text that isn't a colour is returned unchanged. */
export function toHexColour(colour: string): string {
  const channels = parseColour(colour);
  if (!channels) return colour;
  return `#${channels.map((channel) => channel.toString(16).padStart(2, '0')).join('')}`;
}

/** How bright a colour looks to people, from 0 to 1. */
function luminance(channels: Channels): number {
  const [red, green, blue] = channels.map(linearBrightness) as Channels;
  return 0.2126 * red + 0.7152 * green + 0.0722 * blue;
}

/** The light of one channel, from 0 to 1. The formula belongs to the sRGB standard. */
function linearBrightness(channel: number): number {
  const value = channel / 255;
  return value <= 0.04045 ? value / 12.92 : ((value + 0.055) / 1.055) ** 2.4;
}

const MIN_TEXT_CONTRAST = 4.5;

/** The contrast between two colours, from 1 (the same) to 21 (black on white). Text needs at least 4.5. */
export function contrastRatio(colour: string, otherColour: string): number {
  const channels = parseColour(colour);
  const otherChannels = parseColour(otherColour);
  if (!channels || !otherChannels) return 1;

  const luminances = [luminance(channels), luminance(otherChannels)];
  return (Math.max(...luminances) + 0.05) / (Math.min(...luminances) + 0.05);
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
  if (!text || !background) return undefined;
  const isReadable = contrastRatio(text, background) >= MIN_TEXT_CONTRAST;
  return isReadable ? toHexColour(text) : undefined;
}

export const contrastingTextColour = (colour: string) => (lightOrDark(colour) === 'light' ? '#333' : '#fff');

/** Whether black text is easier to read on a colour ("light"), or white text ("dark"). */
export function lightOrDark(colour: string): 'light' | 'dark' {
  const channels = parseColour(colour);
  return channels && luminance(channels) < 0.179 ? 'dark' : 'light';
}

/** The text if it is a colour that may be used in a style, such as "#fff" or "red", and undefined for any other text. */
export function safeColour(text: string | undefined): string | undefined {
  const colour = text?.trim() ?? '';
  const isColour = /^#[0-9a-f]{3,8}$|^rgba?\([\d., %/]+\)$|^[a-z]+$/i.test(colour);
  return isColour ? colour : undefined;
}
