/*
 * Compares the text made from a sample of markup, and times `markupToText` and `cleanFileName` on
 * long, repetitive input.
 */
import { expect, it } from 'vitest';
import { markupToText } from './markup-text';
import { cleanFileName } from './uploads';

it('keeps paragraphs, lists and the addresses of links', () => {
  // The mail link's text already shows its address, and "/app" isn't a complete one, so neither
  // gets brackets.
  const markup =
    '<p>Bring <a class="x" href="https://kit.example/?a=1&amp;b=2"><b>the</b> kit</a>,\n <a href="mailto:a@b.example">a@b.example</a></p>' +
    '<ul><li>Boots</li><li class="b">A <a href="/app">ball</a></li></ul>2 &lt; 3 > 1<br>Bye <3';
  expect(markupToText(markup)).toBe(
    'Bring the kit (https://kit.example/?a=1&b=2), a@b.example\n\n- Boots\n- A ball\n\n2 < 3 > 1\nBye <3',
  );
});

it.each(['<', '<a ', '<a href="" ', '<a href="x">', '<li', '\n ', ' ', '</a>', '.', ','])(
  'takes no longer for many "%s" than for other texts',
  (piece) => {
    const text = piece.repeat(300_000 / piece.length);
    const begun = performance.now();
    for (const read of [markupToText, cleanFileName]) {
      read(`a${text}b`);
    }
    // Work that grows with the square of 300,000 characters would take far longer than this.
    expect(performance.now() - begun).toBeLessThan(3000);
  },
);
