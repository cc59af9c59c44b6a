/*
 * Checks how emails become plain text and on which host attachment links end up.
 */
import { Environment } from '@common/environment';
import type { Attachment } from '@common/wire/chats';
import { expect, test } from 'vitest';
import { attachmentLink, htmlToText } from './mail-text';

// In the last row, &amp;lt; must end as &lt;, which needs the ampersand to be decoded last.
test.each([
  ['<p>Hi</p><ul><li>One</li></ul>', 'Hi\n  *  One\n\n'],
  ['<STYLE>b{}</STYLE>a<br />b<script>x()</script>', 'a\nb'],
  ['<div class="x"><b>Bring</b> boots</div>', 'Bring boots\n'],
  ['Kit &amp; boots:&nbsp; 2 &lt; 3, not &amp;lt;', 'Kit & boots:  2 < 3, not &lt;'],
])('converts %s to plain text', (markup, text) => expect(htmlToText(markup)).toBe(text));

test('creates links to files only on the club’s own hosts', () => {
  const url = (imageSource: string) => attachmentLink({ sketchData: { imageSource } } as Attachment).url;
  const { mediaHost } = Environment;
  expect(url('storage/a.png')).toBe(`${mediaHost}/storage/a.png`);
  expect(url(`${mediaHost}/a.png`)).toBe(`${mediaHost}/a.png`);
  // Our host is only in the path here, without its scheme, so the unchanged URL wouldn't match.
  expect(url(`https://bad.example/${new URL(mediaHost).host}`)).toMatch(mediaHost);
});
