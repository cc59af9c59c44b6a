/** Creates a PDF with a heading and text on one page. */
export function createPdf(
  heading: string,
  paragraphs: string[],
  [red, green, blue] = [0.08, 0.31, 0.25],
): Buffer {
  const lines = paragraphs.flatMap((paragraph) => [...wrapText(paragraph, 82), '']);
  const text = [
    `${red} ${green} ${blue} rg 0 800 595 42 re f`,
    `0.1 g BT /Bold 22 Tf 60 740 Td 26 TL ${wrapText(heading, 42).map(showTextLine).join(' ')} ET`,
    `BT /Plain 12 Tf 60 ${700 - wrapText(heading, 42).length * 26} Td 17 TL ${lines.map(showTextLine).join(' ')} ET`,
  ].join('\n');
  const font = (name: string) =>
    `<< /Type /Font /Subtype /Type1 /BaseFont /${name} /Encoding /WinAnsiEncoding >>`;
  const objects = [
    '<< /Type /Catalog /Pages 2 0 R >>',
    '<< /Type /Pages /Kids [3 0 R] /Count 1 >>',
    '<< /Type /Page /Parent 2 0 R /MediaBox [0 0 595 842] /Contents 4 0 R /Resources << /Font << /Plain 5 0 R /Bold 6 0 R >> >> >>',
    `<< /Length ${text.length} >>\nstream\n${text}\nendstream`,
    font('Helvetica'),
    font('Helvetica-Bold'),
    `<< /Title (${escapePdfText(heading)}) >>`,
  ];
  let file = '%PDF-1.4\n';
  const places = objects.map((object, index) => {
    const place = file.length;
    file += `${index + 1} 0 obj\n${object}\nendobj\n`;
    return `${String(place).padStart(10, '0')} 00000 n \n`;
  });
  const size = objects.length + 1;
  const table = `xref\n0 ${size}\n0000000000 65535 f \n${places.join('')}`;
  const end = `trailer << /Size ${size} /Root 1 0 R /Info ${size - 1} 0 R >>\nstartxref\n${file.length}\n%%EOF\n`;
  return Buffer.from(file + table + end, 'latin1');
}

const showTextLine = (line: string) => `(${escapePdfText(line)}) Tj T*`;

/** Converts text into the character set of PDF’s standard fonts. */
const escapePdfText = (text: string) =>
  text
    .replace(/[’‘“”–—•…€]/g, (sign) => String.fromCharCode(winAnsi[sign] ?? 0))
    .replace(/[^\x20-\xff]/gu, '')
    .replace(/[\\()]/g, '\\$&');

const winAnsi: Record<string, number> = {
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

function wrapText(text: string, width: number): string[] {
  const lines = [''];
  for (const word of text.split(' ')) {
    const line = lines[lines.length - 1] as string;
    if (line && line.length + word.length >= width) {
      lines.push(word);
    } else {
      lines[lines.length - 1] = line ? `${line} ${word}` : word;
    }
  }
  return lines;
}
