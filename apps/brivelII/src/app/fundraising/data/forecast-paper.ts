/*
 * Draws a fundraising forecast on one PDF page and returns its bytes. A green band at the top
 * holds the title, the club and the total. The channels and the small print follow below it. Band
 * and body each have their own TextColumn, whose `y` falls with each text, so the order of the
 * calls sets the order on the page.
 */
import { fittingFontSize, toPrintableText } from '@app/shared/data/printed-text';
import type { Color, PDFFont, PDFPage } from 'pdf-lib';

export interface PrintedForecast {
  title: string;
  club: string;
  total: string;
  /** The types of fundraising, with their expected amounts and how to increase these. */
  channels: { name: string; amount: string; how: string }[];
  /** The text in small print. */
  note: string;
}

const PAGE_WIDTH = 595;
const PAGE_HEIGHT = 842;
const MARGIN = 56;
/**
 * 595 less two margins of 56 leaves 483.
 */
const TEXT_WIDTH = PAGE_WIDTH - 2 * MARGIN;
const HEADER_HEIGHT = 190;
const LINE_HEIGHT = 1.35;

interface TextStyle {
  size: number;
  font: PDFFont;
  color: Color;
  maxWidth?: number;
}

/** Writes texts below each other. */
class TextColumn {
  constructor(
    private readonly page: PDFPage,
    /** The position of the next text, measured from the bottom of the page. */
    public y: number,
  ) {}

  write(text: string, { size, font, color, maxWidth = TEXT_WIDTH }: TextStyle): void {
    const printableText = toPrintableText(text, font);
    const lineHeight = size * LINE_HEIGHT;
    this.page.drawText(printableText, { x: MARGIN, y: this.y, size, font, color, maxWidth, lineHeight });

    // Lines break between words, so they are never quite full.
    const averageLineWidth = maxWidth * 0.96;
    // The line count is an estimate. With a `maxWidth` of 380, a line counts as full at 364.8, so
    // a text 800 wide takes 3 lines. At size 11 that lowers `y` by 3 * 14.85 = 44.55. An empty
    // text still takes one line.
    const lineCount = Math.ceil(font.widthOfTextAtSize(printableText, size) / averageLineWidth);
    this.y -= Math.max(1, lineCount) * lineHeight;
  }

  addSpace(height: number): void {
    this.y -= height;
  }
}

/** Creates the forecast as a PDF with one page. */
export async function createForecastPdf({ title, club, total, channels, note }: PrintedForecast) {
  const { PDFDocument, StandardFonts, rgb } = await import('pdf-lib');
  const paper = await PDFDocument.create();
  const page = paper.addPage([PAGE_WIDTH, PAGE_HEIGHT]);
  const [bold, plain] = await Promise.all([
    paper.embedFont(StandardFonts.HelveticaBold),
    paper.embedFont(StandardFonts.Helvetica),
  ]);
  const white = rgb(1, 1, 1);
  const black = rgb(0.1, 0.12, 0.11);
  const grey = rgb(0.35, 0.38, 0.36);
  const green = rgb(0.08, 0.31, 0.25);

  const headerBottom = PAGE_HEIGHT - HEADER_HEIGHT;
  page.drawRectangle({ x: 0, y: headerBottom, width: PAGE_WIDTH, height: HEADER_HEIGHT, color: green });
  const header = new TextColumn(page, PAGE_HEIGHT - 70);
  header.write(title, { size: 16, font: plain, color: white });
  header.addSpace(12);
  // A club name up to 458.85 wide stays below the 463.68 that `write` counts as a full line, so it
  // takes up one line.
  const clubNameSpace = { size: 24, maxWidth: 0.95 * TEXT_WIDTH };
  const clubNameSize = fittingFontSize(toPrintableText(club, bold), bold, clubNameSpace);
  header.write(club, { size: clubNameSize, font: bold, color: white });
  header.addSpace(10);
  header.write(total, { size: 40, font: bold, color: white });

  const body = new TextColumn(page, headerBottom - 50);
  for (const { name, amount, how } of channels) {
    // `write` lowers `body.y`, so the height is kept first to put the amount beside the channel's
    // name.
    const amountY = body.y;
    const amountX = PAGE_WIDTH - MARGIN - bold.widthOfTextAtSize(amount, 16);
    body.write(name, { size: 16, font: bold, color: black, maxWidth: 340 });
    page.drawText(amount, { x: amountX, y: amountY, size: 16, font: bold, color: black });
    body.write(how, { size: 11, font: plain, color: grey, maxWidth: 380 });
    body.addSpace(20);
  }
  body.write(note, { size: 9, font: plain, color: grey });
  return paper.save();
}
