/*
 * Compares the cleaned HTML with an exact string, so leftover attributes and empty lines fail too.
 * In the second case, removing the local picture empties its paragraph, which therefore has to
 * disappear as well.
 */
import { expect, it } from 'vitest';
import { cleanPastedHtml } from './pasted-html';

it.each([
  [
    '<h1 style="color:red">Welcome</h1><p class="MsoNormal"><span style="font-family:Arial;color:#1f497d">Dear parents</span></p>',
    '<p><strong>Welcome</strong></p><p>Dear parents</p>',
  ],
  [
    '<p><img src="https://club.example/map.png" alt="The way" class="x" onerror="alert(1)"></p><p><img src="file:///C:/Temp/1.png"></p>',
    '<p><img src="https://club.example/map.png" alt="The way"></p>',
  ],
  ['<a href="mailto:a@b.co">mail</a><script>alert(1)</script>', '<a href="mailto:a@b.co">mail</a>'],
])('keeps only the content of a text from another program: %s', (html, clean) =>
  expect(cleanPastedHtml(html)).toBe(clean),
);
