import { fittingFontSize, toPrintableText } from '@app/shared/data/printed-text';

export interface PrintedForecast {
  title: string;
  club: string;
  total: string;
  /** The types of fundraising, with their expected amounts and how to increase these. */
  channels: { name: string; amount: string; how: string }[];
  /** The text in small print. */
  note: string;
}

const [WIDTH, HEIGHT, EDGE] = [595, 842, 56];

/** Creates the forecast as a PDF with one page. */
export async function createForecastPdf({ title, club, total, channels, note }: PrintedForecast) {
  const { PDFDocument, StandardFonts, rgb } = await import('pdf-lib');
  const paper = await PDFDocument.create();
  const page = paper.addPage([WIDTH, HEIGHT]);
  const [bold, plain] = await Promise.all([
    paper.embedFont(StandardFonts.HelveticaBold),
    paper.embedFont(StandardFonts.Helvetica),
  ]);
  const [ink, soft, green] = [rgb(0.1, 0.12, 0.11), rgb(0.35, 0.38, 0.36), rgb(0.08, 0.31, 0.25)];
  page.drawRectangle({ x: 0, y: HEIGHT - 190, width: WIDTH, height: 190, color: green });
  let y = HEIGHT - 70;
  const write = (
    text: string,
    size: number,
    font = plain,
    color = ink,
    x = EDGE,
    maxWidth = WIDTH - 2 * EDGE,
  ) => {
    const own = toPrintableText(text, font);
    page.drawText(own, { x, y, size, font, color, maxWidth, lineHeight: size * 1.35 });
    const lines = Math.ceil(font.widthOfTextAtSize(own, size) / (maxWidth * 0.96));
    y -= Math.max(1, lines) * size * 1.35;
  };
  const white = rgb(1, 1, 1);
  write(title, 16, plain, white);
  y -= 12;
  write(
    club,
    fittingFontSize(toPrintableText(club, bold), bold, { size: 24, maxWidth: 0.95 * (WIDTH - 2 * EDGE) }),
    bold,
    white,
  );
  y -= 10;
  write(total, 40, bold, white);
  y = HEIGHT - 240;
  for (const { name, amount, how } of channels) {
    const top = y;
    write(name, 16, bold, ink, EDGE, 340);
    const width = bold.widthOfTextAtSize(amount, 16);
    page.drawText(amount, { x: WIDTH - EDGE - width, y: top, size: 16, font: bold, color: ink });
    write(how, 11, plain, soft, EDGE, 380);
    y -= 20;
  }
  write(note, 9, plain, soft);
  return paper.save();
}
