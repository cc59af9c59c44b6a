const DARK_GREEN = [0.08, 0.31, 0.25];

/** Creates a PDF with a heading and text on one page. */
export function createPdf(heading: string, paragraphs: string[], headingColour = DARK_GREEN): Buffer {
  const page = drawPage(heading, paragraphs, headingColour);
  const font = (name: string) =>
    `<< /Type /Font /Subtype /Type1 /BaseFont /${name} /Encoding /WinAnsiEncoding >>`;
  const objects = [
    '<< /Type /Catalog /Pages 2 0 R >>',
    '<< /Type /Pages /Kids [3 0 R] /Count 1 >>',
    '<< /Type /Page /Parent 2 0 R /MediaBox [0 0 595 842] /Contents 4 0 R /Resources << /Font << /Plain 5 0 R /Bold 6 0 R >> >> >>',
    `<< /Length ${page.length} >>\nstream\n${page}\nendstream`,
    font('Helvetica'),
    font('Helvetica-Bold'),
    `<< /Title (${escapePdfText(heading)}) >>`,
  ];
  return joinObjects(objects);
}

/** Returns the PDF commands that draw the heading, the text and a coloured bar at the top. */
function drawPage(heading: string, paragraphs: string[], [red, green, blue]: number[]): string {
  const headingLines = wrapText(heading, 42);
  const textLines = paragraphs.flatMap((paragraph) => [...wrapText(paragraph, 82), '']);
  const textTop = 700 - headingLines.length * 26;
  const drawColouredBar = `${red} ${green} ${blue} rg 0 800 595 42 re f`;
  const drawHeading = `0.1 g BT /Bold 22 Tf 60 740 Td 26 TL ${headingLines.map(showTextLine).join(' ')} ET`;
  const drawText = `BT /Plain 12 Tf 60 ${textTop} Td 17 TL ${textLines.map(showTextLine).join(' ')} ET`;
  return [drawColouredBar, drawHeading, drawText].join('\n');
}

/** Joins the objects of a PDF to a file. The file ends with a table that says where each object begins. */
function joinObjects(objects: string[]): Buffer {
  let file = '%PDF-1.4\n';
  const tableRows: string[] = [];
  for (const [index, object] of objects.entries()) {
    tableRows.push(`${String(file.length).padStart(10, '0')} 00000 n \n`);
    file += `${index + 1} 0 obj\n${object}\nendobj\n`;
  }
  const size = objects.length + 1;
  const table = `xref\n0 ${size}\n0000000000 65535 f \n${tableRows.join('')}`;
  const end = `trailer << /Size ${size} /Root 1 0 R /Info ${size - 1} 0 R >>\nstartxref\n${file.length}\n%%EOF\n`;
  return Buffer.from(file + table + end, 'latin1');
}

/** The PDF command that shows a line of text, and goes to the next line. */
const showTextLine = (line: string) => `(${escapePdfText(line)}) Tj T*`;

/** Converts text into the character set of PDF’s standard fonts. */
function escapePdfText(text: string): string {
  const convertedText = text.replace(/[’‘“”–—•…€]/g, (sign) => String.fromCharCode(winAnsiCodes[sign] ?? 0));
  const supportedText = convertedText.replace(/[^\x20-\xff]/gu, '');
  return supportedText.replace(/[\\()]/g, '\\$&');
}

const winAnsiCodes: Record<string, number> = {
  '’': 0x92,
  '‘': 0x91,
  '“': 0x93,
  '”': 0x94,
  '–': 0x96,
  '—': 0x97,
  '•': 0x95,
  '…': 0x85,
  '€': 0x80,
};

/** Divides a text into lines of at most `width` characters. */
function wrapText(text: string, width: number): string[] {
  const lines: string[] = [];
  let line = '';
  for (const word of text.split(' ')) {
    const isLineFull = line && line.length + word.length >= width;
    if (isLineFull) {
      lines.push(line);
      line = word;
    } else {
      line = line ? `${line} ${word}` : word;
    }
  }
  return [...lines, line];
}
