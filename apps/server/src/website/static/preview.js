// Shows a preview of a club’s web page in a frame of the app, before the page is published.
const say = (text) => parent.postMessage(text, '*');
const overlay = document.querySelector('#overlay');
const style = document.querySelector('link[rel="stylesheet"]');
const folder = new URL('.', style.href).href;
/** The places for parts of the page that have not arrived yet, by the path of the part. */
let missing = new Map();
let drawn = 0;

/**
 * Replaces the tags of a template: included parts become places that are filled later, and all other tags are removed.
 */
function plain(template) {
  return template
    .replace(/<%-\s*include\s*\(viewPath \+ '([^']*)'\s*\)\s*%>/g, '<site-part path="$1"></site-part>')
    .replaceAll('<%= dirRoute %>', '')
    .replace(/<%[^]*?%>/g, '');
}

const parse = (template) => new DOMParser().parseFromString(plain(template), 'text/html');

function askForParts(within) {
  for (const place of within.querySelectorAll('site-part')) {
    const path = place.getAttribute('path');
    missing.set(path, [...(missing.get(path) ?? []), place]);
    say(JSON.stringify({ partial: path }));
  }
}

/** The next page. It stays hidden until all its parts have arrived. */
let next;

function showPage({ html }) {
  const page = parse(html);
  drawn++;
  missing = new Map();
  const scripts = [...page.querySelectorAll('script')];
  for (const script of scripts) script.remove();
  waiting = scripts.map(({ src }) => src).filter((src) => src.startsWith(folder));
  next = page;
  askForParts(page.body);
  runScripts();
}

function takeOver() {
  if (!next) return;
  const page = next;
  next = undefined;
  // If the same page is only updated, it keeps its scroll position.
  const top = overlay.hidden ? scrollY : 0;
  document.documentElement.className = page.documentElement.className;
  document.documentElement.lang = page.documentElement.lang;
  document.title = page.title;
  for (const old of document.head.querySelectorAll('style, meta[name$="-player"]')) old.remove();
  document.head.append(...page.head.querySelectorAll('style, meta[name$="-player"]'));
  document.body.className = page.body.className;
  document.body.replaceChildren(...page.body.childNodes, overlay);
  scrollTo(0, top);
}

/** The addresses of the page’s scripts, which run after all parts have arrived. */
let waiting = [];
async function runScripts() {
  if (missing.size) return;
  takeOver();
  const turn = drawn;
  const sources = [...new Set([...waiting, `${folder}site.js`])];
  waiting = [];
  // The number makes the browser run the scripts again for each page.
  await Promise.allSettled(sources.map((source) => import(`${source}?page=${turn}`)));
  if (turn !== drawn) return;
  say('doneScripts');
  light();
}

/** The selector of the parts that are highlighted, because the settings in the app concern them. */
let lit = '';
function light() {
  for (const part of document.querySelectorAll('[data-lit]')) delete part.dataset.lit;
  const parts = lit ? [...document.querySelectorAll(lit)] : [];
  for (const part of parts) part.dataset.lit = '';
  if (!parts[0]) return;
  // This scrolls only the frame. `scrollIntoView` would also scroll the app around it.
  const { top, height } = parts[0].getBoundingClientRect();
  scrollTo(0, scrollY + top - Math.max(24, (innerHeight - height) / 2));
}

function showPart({ path, html }) {
  const places = missing.get(path);
  if (!places) {
    // The part was changed while the page is already visible.
    for (const known of document.querySelectorAll(`site-part[path="${CSS.escape(path)}"]`)) fill(known, html);
    return;
  }
  missing.delete(path);
  for (const place of places) fill(place, html);
  void runScripts();
}

function fill(place, html) {
  const { body } = parse(html);
  for (const script of body.querySelectorAll('script')) script.remove();
  place.replaceChildren(...body.childNodes);
  askForParts(place);
}

addEventListener('message', ({ source, data }) => {
  if (source !== parent || typeof data !== 'string') return;
  const { overlay: isCovered, ready, page, part, lit: nowLit } = JSON.parse(data);
  if (isCovered) overlay.hidden = false;
  if (page) showPage(page);
  if (part) showPart(part);
  if (nowLit !== undefined) {
    lit = nowLit;
    light();
  }
  if (ready) {
    overlay.hidden = true;
    say('overlayHidden');
  }
});

/** Opens links to the site’s other pages in the preview, and links to other sites in a new window. */
addEventListener('click', (event) => {
  const link = event.target.closest?.('a[href]');
  const address = link?.getAttribute('href');
  if (!link || event.defaultPrevented || address.startsWith('#')) return;
  event.preventDefault();
  if (/^[a-z]+:/i.test(address)) window.open(address, '_blank', 'noopener');
  else say(JSON.stringify({ nav: address }));
});

// Forms can’t be sent from a preview.
addEventListener(
  'submit',
  (event) => {
    event.preventDefault();
    event.stopImmediatePropagation();
  },
  true,
);

say('previewHolderReady');
