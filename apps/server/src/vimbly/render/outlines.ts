import { create, type Font } from 'fontkit';
import { readFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { fileURLToPath } from 'node:url';

const fontFolder = join(dirname(fileURLToPath(import.meta.url)), '../../../../libs/common/src/look/fonts');
const fontFiles = ['latin', 'latin-ext'].map(
  (set) => create(readFileSync(`${fontFolder}/mona-sans-${set}-wdth-normal.woff2`)) as Font,
);

const fonts = new Map<string, Font>();

/** Returns the app’s font with a certain width and weight. */
function fontVariation(file: number, wdth: number, wght: number): Font {
  const key = `${file} ${wdth} ${wght}`;
  const known = fonts.get(key) ?? (fontFiles[file] as Font).getVariation({ wdth, wght });
  fonts.set(key, known);
  return known;
}

interface Outline {
  path: string;
  /** In thousandths of the font size, like the path. */
  width: number;
  emojis: { sign: string; at: number }[];
}

const EMOJI = /^(\p{Extended_Pictographic}|\p{RI})/u;
const EMOJI_WIDTH = 1250;
const segmenter = new Intl.Segmenter();

const outlines = new Map<string, Outline | undefined>();
const MAX_CACHED_OUTLINES = 5000;

/** Returns the shape of a text, or undefined if the app’s font doesn’t have the letters, for example for Greek. */
function outlineOf(text: string, stretch: number, weight: number): Outline | undefined {
  const key = `${stretch} ${weight} ${text}`;
  if (outlines.has(key)) return outlines.get(key);

  if (outlines.size > MAX_CACHED_OUTLINES) {
    outlines.clear();
  }
  const drawn = createOutline(text, stretch, weight);
  outlines.set(key, drawn);
  return drawn;
}

function createOutline(text: string, stretch: number, weight: number): Outline | undefined {
  let [path, width] = ['', 0];
  const emojis: Outline['emojis'] = [];
  let rest = [...text];
  while (rest.length) {
    const lengths = fontFiles.map((file) => countSupportedCharacters(rest, file));
    const most = Math.max(...lengths);
    if (!most) {
      const [{ segment: sign } = { segment: '' }] = segmenter.segment(rest.join(''));
      if (!EMOJI.test(sign)) return undefined;
      emojis.push({ sign, at: width });
      width += EMOJI_WIDTH;
      rest = rest.slice([...sign].length);
      continue;
    }
    const letters = fontVariation(lengths.indexOf(most), stretch, weight);
    const { glyphs, positions } = letters.layout(rest.slice(0, most).join(''));
    for (const [index, glyph] of glyphs.entries()) {
      const { xAdvance = 0, xOffset = 0, yOffset = 0 } = positions[index] ?? {};
      path += glyph.path.translate(width + xOffset, yOffset).toSVG();
      width += xAdvance;
    }
    rest = rest.slice(most);
  }
  return { path, width, emojis };
}

/** How many characters at the beginning exist in a font. */
function countSupportedCharacters(signs: string[], letters: Font): number {
  const end = signs.findIndex((sign) => !letters.hasGlyphForCodePoint(sign.codePointAt(0) ?? 0));
  return end < 0 ? signs.length : end;
}

const ENTITIES: Record<string, string> = { amp: '&', lt: '<', gt: '>', quot: '"', '#39': "'" };
const decodeEntities = (text: string) =>
  text.replace(/&([\w#]+);/g, (all, name: string) => ENTITIES[name] ?? all);

/** Replaces the texts of a drawing by shapes, so that it looks the same on every computer. */
export function replaceTextsByShapes(svg: string): string {
  return svg.replace(/<text ([^>]*)>(.*?)<\/text>/g, (whole, attributes: string, content: string) => {
    const of = (name: string) => new RegExp(`\\b${name}[=:]"?([^";]*)`).exec(attributes)?.[1] ?? '';
    const size = Number(of('font-size')) / 1000;
    const stretch = Math.round(parseFloat(of('font-stretch')) || 100);
    const runs = content.split(/(<tspan.*?<\/tspan>)/).flatMap((part) => {
      const [, own, inner] = /^<tspan font-weight="(\d+)">(.*)<\/tspan>$/.exec(part) ?? [];
      const text = decodeEntities(inner ?? part);
      return text ? [outlineOf(text, stretch, Number(own ?? of('font-weight')))] : [];
    });
    if (!runs.every((run) => !!run)) return whole;

    const width = runs.reduce((sum, run) => sum + run.width, 0) * size;
    // Stretches the text to `textLength`, as browsers do.
    const fit = (Number(of('textLength')) || width) / (width || 1);
    const start = { start: 0, middle: 0.5, end: 1 }[of('text-anchor')] ?? 0;
    let x = Number(of('x')) - width * fit * start;
    return runs
      .map((run) => {
        const place = `translate(${x.toFixed(1)} ${of('y')}) scale(${(size * fit).toFixed(5)} ${(-size).toFixed(5)})`;
        // The app’s font has no emojis, so these stay text in one of the computer’s own fonts.
        const emojis = run.emojis.map(
          ({ sign, at }) =>
            `<text x="${(x + at * size * fit).toFixed(1)}" y="${of('y')}" font-size="${of('font-size')}" fill="${of('fill')}">${sign}</text>`,
        );
        x += run.width * size * fit;
        return `<path fill="${of('fill')}" transform="${place}" d="${run.path}"/>${emojis.join('')}`;
      })
      .join('');
  });
}
