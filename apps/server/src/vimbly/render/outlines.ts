import { create, type Font } from 'fontkit';
import { readFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { fileURLToPath } from 'node:url';

const fontFolder = join(dirname(fileURLToPath(import.meta.url)), '../../../../libs/common/src/look/fonts');
/** The app’s font has two files: one for common letters, and one for rarer ones. */
const fontFiles = ['latin', 'latin-ext'].map(
  (letters) => create(readFileSync(`${fontFolder}/mona-sans-${letters}-wdth-normal.woff2`)) as Font,
);

const fontVariations = new Map<string, Font>();

/** Returns one of the font’s files with a certain width and weight. */
function fontVariation(fileIndex: number, wdth: number, wght: number): Font {
  const key = `${fileIndex} ${wdth} ${wght}`;
  const variation = fontVariations.get(key) ?? (fontFiles[fileIndex] as Font).getVariation({ wdth, wght });
  fontVariations.set(key, variation);
  return variation;
}

/** The shape of a text. All lengths are in thousandths of the font size. */
interface Outline {
  path: string;
  width: number;
  emojis: { emoji: string; x: number }[];
}

const UNITS_PER_FONT_SIZE = 1000;
const EMOJI = /^(\p{Extended_Pictographic}|\p{RI})/u;
const EMOJI_WIDTH = 1250;
const segmenter = new Intl.Segmenter();

const cachedOutlines = new Map<string, Outline | undefined>();
const MAX_CACHED_OUTLINES = 5000;

/**
 * Returns the shape of a text. Undefined if the app’s font doesn’t have all of its letters, for example if they are
 * Greek.
 */
function outlineOf(text: string, stretch: number, weight: number): Outline | undefined {
  const key = `${stretch} ${weight} ${text}`;
  if (cachedOutlines.has(key)) return cachedOutlines.get(key);

  if (cachedOutlines.size > MAX_CACHED_OUTLINES) {
    cachedOutlines.clear();
  }
  const outline = createOutline(text, stretch, weight);
  cachedOutlines.set(key, outline);
  return outline;
}

function createOutline(text: string, stretch: number, weight: number): Outline | undefined {
  const outline: Outline = { path: '', width: 0, emojis: [] };
  let characters = [...text];
  while (characters.length) {
    const countsByFile = fontFiles.map((file) => countSupportedCharacters(characters, file));
    const letterCount = Math.max(...countsByFile);
    if (letterCount) {
      const font = fontVariation(countsByFile.indexOf(letterCount), stretch, weight);
      addLetters(outline, characters.slice(0, letterCount).join(''), font);
      characters = characters.slice(letterCount);
    } else {
      const emoji = firstEmoji(characters.join(''));
      if (!emoji) return undefined;

      outline.emojis.push({ emoji, x: outline.width });
      outline.width += EMOJI_WIDTH;
      characters = characters.slice([...emoji].length);
    }
  }
  return outline;
}

function addLetters(outline: Outline, letters: string, font: Font): void {
  const { glyphs, positions } = font.layout(letters);
  for (const [index, glyph] of glyphs.entries()) {
    const { xAdvance = 0, xOffset = 0, yOffset = 0 } = positions[index] ?? {};
    outline.path += glyph.path.translate(outline.width + xOffset, yOffset).toSVG();
    outline.width += xAdvance;
  }
}

/** Returns the emoji at the beginning of a text. It may consist of several characters. */
function firstEmoji(text: string): string | undefined {
  const [firstSegment] = segmenter.segment(text);
  const isEmoji = !!firstSegment && EMOJI.test(firstSegment.segment);
  return isEmoji ? firstSegment.segment : undefined;
}

/** Returns how many characters at the beginning of a text exist in a font. */
function countSupportedCharacters(characters: string[], font: Font): number {
  const firstMissing = characters.findIndex(
    (character) => !font.hasGlyphForCodePoint(character.codePointAt(0) ?? 0),
  );
  return firstMissing < 0 ? characters.length : firstMissing;
}

const ENTITIES: Record<string, string> = { amp: '&', lt: '<', gt: '>', quot: '"', '#39': "'" };
const decodeEntities = (text: string) =>
  text.replace(/&([\w#]+);/g, (entity, name: string) => ENTITIES[name] ?? entity);

interface TextStyle {
  x: number;
  y: string;
  fill: string;
  fontSize: string;
  weight: number;
  /** The width of the letters, in percent of their normal width. */
  stretch: number;
  /** The width to which the text is stretched, or 0. */
  textLength: number;
  /** How much of the text is to the left of `x`. For a text in the middle, it is 0.5. */
  shareBeforeX: number;
}

/** Replaces the texts of a drawing by shapes, so that it looks the same on every computer. */
export function replaceTextsByShapes(svg: string): string {
  return svg.replace(/<text ([^>]*)>(.*?)<\/text>/g, (element, attributes: string, content: string) => {
    const style = parseTextStyle(attributes);
    const outlines = outlineParts(content, style);
    const canDrawAll = outlines.every((outline) => outline !== undefined);
    return canDrawAll ? drawOutlines(outlines, style) : element;
  });
}

function parseTextStyle(attributes: string): TextStyle {
  const valueOf = (name: string) => {
    const [, value = ''] = new RegExp(`\\b${name}[=:]"?([^";]*)`).exec(attributes) ?? [];
    return value;
  };
  const shares: Record<string, number> = { start: 0, middle: 0.5, end: 1 };
  return {
    x: Number(valueOf('x')),
    y: valueOf('y'),
    fill: valueOf('fill'),
    fontSize: valueOf('font-size'),
    weight: Number(valueOf('font-weight')),
    stretch: Math.round(parseFloat(valueOf('font-stretch')) || 100),
    textLength: Number(valueOf('textLength')),
    shareBeforeX: shares[valueOf('text-anchor')] ?? 0,
  };
}

/**
 * Returns the shapes of a text. Some parts of the text may be bolder than the others, so each part has a shape of its
 * own.
 */
function outlineParts(content: string, { stretch, weight }: TextStyle): (Outline | undefined)[] {
  const parts = content.split(/(<tspan.*?<\/tspan>)/);
  return parts.flatMap((part) => {
    const [, partWeight, partText] = /^<tspan font-weight="(\d+)">(.*)<\/tspan>$/.exec(part) ?? [];
    const text = decodeEntities(partText ?? part);
    return text ? [outlineOf(text, stretch, Number(partWeight ?? weight))] : [];
  });
}

function drawOutlines(outlines: Outline[], style: TextStyle): string {
  const yScale = Number(style.fontSize) / UNITS_PER_FONT_SIZE;
  const normalWidth = outlines.reduce((sum, outline) => sum + outline.width, 0) * yScale;
  // Stretches the text to `textLength`, as browsers do.
  const width = style.textLength || normalWidth;
  const xScale = (yScale * width) / (normalWidth || 1);
  let x = style.x - width * style.shareBeforeX;
  let shapes = '';
  for (const outline of outlines) {
    shapes += drawOutline(outline, { x, xScale, yScale }, style);
    x += outline.width * xScale;
  }
  return shapes;
}

function drawOutline(
  { path, emojis }: Outline,
  { x, xScale, yScale }: { x: number; xScale: number; yScale: number },
  { y, fill, fontSize }: TextStyle,
): string {
  const transform = `translate(${x.toFixed(1)} ${y}) scale(${xScale.toFixed(5)} ${(-yScale).toFixed(5)})`;
  // The app’s font has no emojis. They stay text, and are drawn with a font of this computer.
  const emojiTexts = emojis.map((emoji) => {
    const emojiX = (x + emoji.x * xScale).toFixed(1);
    return `<text x="${emojiX}" y="${y}" font-size="${fontSize}" fill="${fill}">${emoji.emoji}</text>`;
  });
  return `<path fill="${fill}" transform="${transform}" d="${path}"/>${emojiTexts.join('')}`;
}
