/*
 * Runs the cleaners on harmless and harmful markup: harmless text must come back character for
 * character, while harmful drawings are judged by the elements and attributes that a browser's
 * parser finds in the result.
 */
import { add, trophyOutline } from 'ionicons/icons';
import { expect, it } from 'vitest';
import { sanitise, sanitiseLibraryHtml } from './markup';

it('does not change the SVG of icons', () => {
  for (const icon of [add, trophyOutline]) {
    expect(sanitiseLibraryHtml(icon)).toBe(icon);
    // The same icon without its `data:` prefix, which the pattern for simple SVG treats as
    // optional.
    expect(sanitiseLibraryHtml(icon.slice(icon.indexOf('<')))).toBe(icon.slice(icon.indexOf('<')));
  }
});

it('keeps the highlighting of search results, and closes open tags', () => {
  const found = "Tom &amp; <span class='highlight'>Mar</span>sh<br>";
  // The single quotes must survive, which shows that the quick check returned the text before the
  // sanitiser could rewrite it.
  expect([sanitiseLibraryHtml(found), sanitise(found)]).toEqual([found, found]);
  expect(sanitise('<b>open')).toBe('<b>open</b>');
  // `onclick` fails the quick check, so the sanitiser writes the tag anew, with double quotes.
  expect(sanitise(`<span class='a' onclick='alert(1)'>x</span>`)).toBe('<span class="a">x</span>');
});

it('keeps icons in the app’s own texts', () => {
  const sent = '<ion-icon name="paper-plane"></ion-icon>';
  expect(sanitiseLibraryHtml(sent)).toBe(sent);
});

it.each([
  `<svg onload="alert(1)"><path d="M0 0"/></svg>`,
  `<svg><script>alert(1)</script></svg>`,
  `<svg><path d="M0 0" onclick='alert(1)'/></svg>`,
  `<svg><a href="javascript:alert(1)"><path/></a></svg>`,
  `<svg><path d="'><img src=x onerror=alert(1)>"/></svg><img src=x onerror=alert(1)>`,
  `<svg><path d=x onfocus=alert(1) /></svg>`,
  `<svg xmlns="http://www.w3.org/2000/svg'><script>alert(1)</script>"></svg>`,
])('removes scripts from %s', (drawing) => {
  // Searching the string would also hit harmless text inside a quoted attribute value.
  const page = new DOMParser().parseFromString(sanitiseLibraryHtml(drawing), 'text/html');
  const elements = [...page.querySelectorAll('*')];
  expect(elements.filter(({ localName }) => localName === 'script')).toEqual([]);
  const attributes = elements.flatMap((element) => [...element.attributes]);
  expect(attributes.filter(({ name, value }) => name.startsWith('on') || /script:/.test(value))).toEqual([]);
});
