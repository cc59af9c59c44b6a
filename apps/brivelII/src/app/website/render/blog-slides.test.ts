/*
 * Renders the slides into a real element, so that the browser's parser decides what counts as
 * markup.
 */
import { expect, it } from 'vitest';
import { blogSlidesHtml } from './blog-slides';

const item = (title: string) => ({ title, url: `/blog/${title}`, tags: '', created: '05 March 2024' });

it('shows the four latest articles, with a link to all on the last one, and treats titles as text', () => {
  const box = document.createElement('div');
  const titles = ['<img onerror=x>', 'two', 'three', 'four', 'five'];
  box.innerHTML = blogSlidesHtml(titles.map(item), 'https://brivel.example');
  const links = Array.from(box.querySelectorAll('a'), (link) => link.getAttribute('href'));
  // The first link is left out because its address contains the encoded title. The fifth article
  // must not appear.
  expect(links.slice(1)).toEqual(
    ['blog/two', 'blog/three', 'blog/four', 'blog'].map((path) => `https://brivel.example/${path}`),
  );
  expect(box.querySelector('h3')?.textContent).toBe(titles[0]);
});
