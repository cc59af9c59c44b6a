/*
 * Draws a result template several times into the same element, and checks that typed markup ends
 * up as text and that later drawings reuse the existing nodes.
 */
import { drawTemplate, templates } from '@common/posts/templates';
import { expect, it } from 'vitest';
import { showDrawing } from './show-drawing';

const template = templates.find(({ kind, theme }) => kind === 'result' && theme === 'shirt')!;
const texts = (opponent: string) => ({ 'opponent.text': opponent, 'clubCrest.source': 'crest.svg' });

it('shows typed markup as text, and changes only the elements that differ', () => {
  const host = document.createElement('div');
  showDrawing(host, drawTemplate(template, texts('<img src=x onerror=alert(1)> & Co')));
  expect(host.querySelector('img')).toBeNull();
  expect(host.textContent).toMatch(/ONERROR=ALERT\(1\)> & CO|<IMG/i);

  // The very same node must survive a change of opponent, because a replaced one would load the
  // crest again.
  const crest = host.querySelector('image');
  showDrawing(host, drawTemplate(template, texts('Tern Valley'), 0.4));
  expect(host.querySelector('image')).toBe(crest);
  showDrawing(host, drawTemplate(template, texts('Tern Valley')));
  // An updated host must equal one that was drawn from scratch, so nothing of the earlier drawings
  // may be left behind.
  const fresh = document.createElement('div');
  showDrawing(fresh, drawTemplate(template, texts('Tern Valley')));
  expect(host.innerHTML).toBe(fresh.innerHTML);
});
