import { black, drawRect, shrinkBox, textColourOn, toHexColour } from './basics';
import { drawLine, drawLines } from './letters';
import type { Modifications } from './poster';
import { drawLogo, drawStripes } from './shapes';

/** Draws the wide picture at the end of a club's emails that invites members to the lottery. */
export function drawBanner(modifications: Modifications, w: number, h: number): string {
  const value = (key: string) => String(modifications[key] ?? '');
  const ground = toHexColour(value('PrimaryColour.fill_color'), '#14503f');
  const edge = toHexColour(value('Header.stroke_color'), '#ffc94d');
  const crest = value('ClubLogo.source');
  const left = crest ? 250 : 50;
  const words = { x: left, y: 44, w: w - left - 50, h: 150 };
  const call = { x: left, y: h - 124, w: w - left - 50, h: 84 };
  return [
    drawStripes({ x: 0, y: 0, w, h }, ground),
    drawRect({ x: 0, y: h - 12, w, h: 12 }, edge),
    drawLogo(crest, { x: 40, y: 60, w: 180, h: 220 }),
    drawLines(value('Header.text'), words, { fill: textColourOn(ground) }, 2),
    drawRect(call, toHexColour(value('CTA_Text.fill_color'), '#ffffff'), 14),
    drawLine(value('CTA_Text.text'), shrinkBox(call, 28, 22), {
      fill: textColourOn(toHexColour(value('CTA_Text.fill_color'), '#ffffff')) || black,
      align: 'middle',
    }),
  ].join('');
}
