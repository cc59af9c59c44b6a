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

it('leaves nothing that runs', () => {
  const html = '<a href="javascript:alert(1)//dirRoute" onclick="alert(1)">x</a><iframe src="//x"></iframe>';
  expect(new PasteCleanService().cleanInput(html)).not.toMatch(/javascript|onclick|iframe/);
});
