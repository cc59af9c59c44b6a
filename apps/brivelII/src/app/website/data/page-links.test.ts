/*
 * Checks `replacePageLinks` by parsing the HTML it returns and reading back each link's address.
 */
import { expect, it } from 'vitest';
import { replacePageLinks } from './page-links';

it('resolves links to other pages of the site, even if the browser has escaped them, and keeps all other links', () => {
  // The second link has two slashes after its escaped prefix. Both are dropped with the prefix,
  // but the slash inside `a/b` stays.
  const text =
    '<a href="<%= dirRoute %>/rules">1</a><a href="%3C%=%20dirRoute%20%%3E//a/b">2</a><a href="https://x.example/">3</a>';
  const box = document.createElement('div');
  box.innerHTML = replacePageLinks(text, (link, page) => link.setAttribute('href', `to ${page}`));
  const links = Array.from(box.querySelectorAll('a'), (link) => link.getAttribute('href'));
  expect(links).toEqual(['to rules', 'to a/b', 'https://x.example/']);
});
