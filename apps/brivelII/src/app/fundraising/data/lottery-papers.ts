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

/** The red, green and blue of the card if the club has no colour. */
const DEFAULT_CARD_COLOUR = [20, 80, 63] as const;

/** Creates the poster with the club's crest and colour, and a QR code for buying tickets. */
export async function makePoster(
  template: ArrayBuffer,
  { bgColor = '', crest }: PrintedClub,
  qrCode: string,
): Promise<Uint8Array> {
  const { rgb } = await import('pdf-lib');
  const { paper, page, font } = await openTemplate(template);
  const crestPicture = await embedPicture(paper, crest, 'embedPng');
  if (crestPicture) {
    drawPicture(page, crestPicture, { x: 157, y: 772, width: 40 });
    drawPicture(page, crestPicture, { x: 476, y: 30, width: 89 });
  }

  const black = rgb(0, 0, 0);
  const white = rgb(1, 1, 1);
  const [red, green, blue] = parseColour(bgColor) ?? DEFAULT_CARD_COLOUR;
  const cardColour = rgb(red / 256, green / 256, blue / 256);
  const frameColour = rgb(251 / 256, 252 / 256, 253 / 256);
  page.moveTo(177, 540);
  page.drawSvgPath(CARD_OUTLINE, { color: cardColour });
  page.drawSvgPath(FRAME_OUTLINE, { color: frameColour });
  page.drawSvgPath(FRAME_OUTLINE, { borderColor: black, borderWidth: 1 });
  const qrCodePicture = await embedPicture(paper, qrCode, 'parentElement');
  if (qrCodePicture) {
    drawPicture(page, qrCodePicture, { x: 212, y: 334, width: 170 });
  }

  // On a pale background, white text would be unreadable.
  const isPale = !!bgColor && lightOrDark(bgColor) === 'light';
  const color = isPale ? black : white;
  page.drawText('Scan to buy tickets', { x: 208, y: 274, size: 20, lineHeight: 12, font, color });
  return paper.save();
}

/** Creates the direct debit form with the club's crest and name. */
export async function makeDirectDebitForm(
  template: ArrayBuffer,
  { title, crest }: PrintedClub,
): Promise<Uint8Array> {
  const { paper, page, font } = await openTemplate(template);
  const crestPicture = await embedPicture(paper, crest, 'embedPng');
  if (crestPicture) {
    drawPicture(page, crestPicture, { x: 72, y: 1856, width: 131 });
  }

  // There is room for two lines beside the crest.
  const clubName = toPrintableText(title, font);
  const maxWidth = 474;
  const size = fittingFontSize(clubName, font, { size: 52, maxWidth, lines: 2 });
  page.drawText(clubName, { x: 233, y: 1920, size, maxWidth, lineHeight: size * 1.12, font });
  return paper.save();
}

async function openTemplate(template: ArrayBuffer) {
  const { PDFDocument, StandardFonts } = await import('pdf-lib');
  const paper = await PDFDocument.load(template);
  const font = await paper.embedFont(StandardFonts.HelveticaBold);
  return { paper, page: paper.getPage(0), font };
}

/** Adds a picture to a document. Returns undefined if that fails, so that the document is created without it. */
async function embedPicture(
  paper: PDFDocument,
  picture: ArrayBuffer | string | undefined,
  logLabel: string,
): Promise<PDFImage | undefined> {
  if (!picture) return undefined;
  try {
    return await paper.embedPng(picture);
  } catch (error) {
    console.warn(logLabel, error);
    return undefined;
  }
}

/** Draws a picture with this width. Its height follows from its proportions. */
function drawPicture(
  page: PDFPage,
  picture: PDFImage,
  { x, y, width }: { x: number; y: number; width: number },
): void {
  const height = (width * picture.height) / picture.width;
  page.drawImage(picture, { x, y, width, height });
}
