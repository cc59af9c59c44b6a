/*
 * Checks how pasted HTML is reduced to the little markup that the website's pages keep. The
 * service's cleanPaste hands cleanInput to cleanPastedHtml as a callback, so the first table of
 * cases covers that inner step alone and the second covers both together. Copied tables take a
 * further path that cleans their cells with cleanPaste.
 */
import { expect, it } from 'vitest';
import { PasteCleanService } from './paste-clean.service';

it.each([
  ['<h2>Cup <b>final</b></h2>', '<p>Cup <b>final</b></p>'],
  ['<p>a<img src="x" onerror="alert(1)"><script>alert(1)</script></p>', '<p>a</p>'],
  ['<img src="x">', ''],
  ['<a href="mailto:a@b.co" class="x">mail</a>', '<a href="mailto:a@b.co">mail</a>'],
  ['<a href="rules">rules</a>', '<a href="#rules">rules</a>'],
  ['<a>none</a>', '<a href="#">none</a>'],
])('cleans %s', (html, clean) => expect(new PasteCleanService().cleanInput(html)).toBe(clean));

it.each([
  [
    '<p class="MsoNormal" style="color:red"><span style="font-weight:700;font-family:Arial">Cup</span> final</p>',
    '<p><b>Cup</b> final</p>',
  ],
  [
    '<p style="text-align:center;margin:9px"><font color="red">Half-time</font></p>',
    '<p style="text-align: center;">Half-time</p>',
  ],
  [
    '<a href="https://club.org" class="x" onclick="alert(1)"><i>Club</i></a>',
    '<a href="https://club.org"><i>Club</i></a>',
  ],
  [
    '<h2>Accounts</h2><p class="MsoNormal">&nbsp;</p><p>Fine</p>',
    '<p><strong>Accounts</strong></p><p>Fine</p>',
  ],
  [
    '<p class="MsoListParagraphCxSpFirst"><span>·<span>&nbsp; </span></span>Tea</p><p class="MsoListParagraphCxSpLast"><span>·</span>Cake</p><p class="MsoListParagraph"><span>1.</span>Play</p>',
    '<ul><li>Tea</li><li>Cake</li></ul><ol><li>Play</li></ol>',
  ],
  [
    '<b style="font-weight:normal;" id="docs-internal-guid-1"><p dir="ltr"><span style="font-weight:400;">Tea </span><span style="font-weight:700;">now</span></p></b>',
    '<p>Tea <b>now</b></p>',
  ],
])('keeps only the content of pasted text: %s', (html, clean) =>
  expect(new PasteCleanService().cleanPaste(html)).toBe(clean),
);

it('keeps the target of a link to another page of the site', () => {
  const html = '<a href="<%= dirRoute %>/news" target="_blank">news</a>';
  expect(new PasteCleanService().cleanInput(html)).toContain('target="_blank"');
  // With # in place of the prefix, the address is #news, which is neither external nor internal,
  // so cleanLink drops the target.
  expect(new PasteCleanService().cleanInput(html.replace('<%= dirRoute %>/', '#'))).not.toContain('target');
});

it('removes everything that could run as code', () => {
  // The address has to be gone after sanitise, because cleanLink would only put # in front of it
  // and the pattern would still match.
  const html = '<a href="javascript:alert(1)//dirRoute" onclick="alert(1)">x</a><iframe src="//x"></iframe>';
  expect(new PasteCleanService().cleanInput(html)).not.toMatch(/javascript|onclick|iframe/);
});

it('finds the cells of a copied table, but not in a text that also contains a table', () => {
  const service = new PasteCleanService();
  // The text of the style element must not count, or the body would differ from the table. A
  // colspan of 2 adds one empty cell, and the aligned paragraph keeps its tags because only a
  // paragraph without attributes is unwrapped.
  const table =
    '<style>td{}</style><table><tr><td colspan="2"><p class="MsoNormal">Subs &amp; fees</p></td></tr><tr><td>2025</td><td align="right"><p align="right">£9</p></td></tr></table>';
  expect(service.copiedTableCells(table, '')).toEqual([
    ['Subs &amp; fees', ''],
    ['2025', '<p style="text-align: right;">£9</p>'],
  ]);
  expect(service.copiedTableCells(`<p>Our accounts</p>${table}`, '')).toEqual([]);
  // Without trimEnd, the final line break would add a third row with one empty cell.
  expect(service.copiedTableCells('', 'Tea\t<1\nCake\t2\n')).toEqual([
    ['Tea', '&lt;1'],
    ['Cake', '2'],
  ]);
});
