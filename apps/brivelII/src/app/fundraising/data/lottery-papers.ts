import { fittingFontSize, toPrintableText } from '@app/shared/data/printed-text';
import { lightOrDark, parseColour } from '@common/colours';
import type { PDFDocument, PDFImage, PDFPage } from 'pdf-lib';

/** The club's data for the poster and the form. Pictures have to be PNG files. */
export interface PrintedClub {
  title: string;
  bgColor?: string;
  crest?: ArrayBuffer;
}

/** The outlines of the card and of the frame for the QR code, both with round corners. */
const CARD_OUTLINE = 'M35 0h173s35 0 35 35v222s0 35 -35 35h-173s-35 0 -35 -35v-222s0 -35 35 -35';
const FRAME_OUTLINE =
  'M35 15.5h173s19.5 0 19.5 19.5v173s0 19.5 -19.5 19.5h-173s-19.5 0 -19.5 -19.5v-173s0 -19.5 19.5 -19.5';

/** Creates the poster with the club's crest and colour, and a QR code for buying tickets. */
export async function makePoster(
  template: ArrayBuffer,
  { bgColor = '', crest }: PrintedClub,
  code: string,
): Promise<Uint8Array> {
  const { rgb } = await import('pdf-lib');
  const { paper, page, font } = await openTemplate(template);
  const image = await embedPicture(paper, crest, 'embedPng');
  if (image) {
    drawPicture(page, image, 157, 772, 40);
    drawPicture(page, image, 476, 30, 89);
  }
  const [red, green, blue] = parseColour(bgColor) ?? [20, 80, 63];
  page.moveTo(177, 540);
  page.drawSvgPath(CARD_OUTLINE, { color: rgb(red / 256, green / 256, blue / 256) });
  page.drawSvgPath(FRAME_OUTLINE, { color: rgb(251 / 256, 252 / 256, 253 / 256) });
  page.drawSvgPath(FRAME_OUTLINE, { borderColor: rgb(0, 0, 0), borderWidth: 1 });
  const qr = await embedPicture(paper, code, 'parentElement');
  if (qr) {
    drawPicture(page, qr, 212, 334, 170);
  }
  // On a pale background, white text would be unreadable.
  const isPale = !!bgColor && lightOrDark(bgColor) === 'light';
  const color = isPale ? rgb(0, 0, 0) : rgb(1, 1, 1);
  page.drawText('Scan to buy tickets', { x: 208, y: 274, size: 20, lineHeight: 12, font, color });
  return paper.save();
}

/** Creates the direct debit form with the club's crest and name. */
export async function makeDirectDebitForm(
  template: ArrayBuffer,
  { title, crest }: PrintedClub,
): Promise<Uint8Array> {
  const { paper, page, font } = await openTemplate(template);
  const image = await embedPicture(paper, crest, 'embedPng');
  if (image) {
    drawPicture(page, image, 72, 1856, 131);
  }
  // There is room for two lines beside the crest.
  const [name, maxWidth] = [toPrintableText(title, font), 474];
  const size = fittingFontSize(name, font, { size: 52, maxWidth, lines: 2 });
  page.drawText(name, { x: 233, y: 1920, size, maxWidth, lineHeight: size * 1.12, font });
  return paper.save();
}

async function openTemplate(template: ArrayBuffer) {
  const { PDFDocument, StandardFonts } = await import('pdf-lib');
  const paper = await PDFDocument.load(template);
  return { paper, page: paper.getPage(0), font: await paper.embedFont(StandardFonts.HelveticaBold) };
}

/** Adds a picture. If that fails, the document is created without it. */
async function embedPicture(
  paper: PDFDocument,
  picture: ArrayBuffer | string | undefined,
  what: string,
): Promise<PDFImage | undefined> {
  if (!picture) return undefined;
  try {
    return await paper.embedPng(picture);
  } catch (error) {
    console.warn(what, error);
    return undefined;
  }
}

function drawPicture(page: PDFPage, image: PDFImage, x: number, y: number, width: number): void {
  page.drawImage(image, { x, y, width, height: (width * image.height) / image.width });
}
