// Shows a preview of a club’s web page in a frame of the app, before the page is published.
const sendToApp = (text) => parent.postMessage(text, '*');
const overlay = document.querySelector('#overlay');
const style = document.querySelector('link[rel="stylesheet"]');
const folder = new URL('.', style.href).href;
/** The places for parts of the page that haven’t arrived yet. The key is the path of the part. */
let missingParts = new Map();
let pageCount = 0;

/**
 * Replaces the tags of a template: included parts become places that are filled later, and all other tags are removed.
 */
function replaceTemplateTags(template) {
  return template
    .replace(/<%-\s*include\s*\(viewPath \+ '([^']*)'\s*\)\s*%>/g, '<site-part path="$1"></site-part>')
    .replaceAll('<%= dirRoute %>', '')
    .replace(/<%[^]*?%>/g, '');
}

const parseTemplate = (template) =>
  new DOMParser().parseFromString(replaceTemplateTags(template), 'text/html');

/** Asks the app for the parts that belong into an element. */
function requestParts(element) {
  for (const place of element.querySelectorAll('site-part')) {
    const path = place.getAttribute('path');
    missingParts.set(path, [...(missingParts.get(path) ?? []), place]);
    sendToApp(JSON.stringify({ partial: path }));
  }
}

/** The next page. It stays hidden until all its parts have arrived. */
let nextPage;

function showPage({ html }) {
  const page = parseTemplate(html);
  pageCount++;
  missingParts = new Map();
  const scripts = [...page.querySelectorAll('script')];
  for (const script of scripts) script.remove();
  nextScripts = scripts.map(({ src }) => src).filter((src) => src.startsWith(folder));
  nextPage = page;
  requestParts(page.body);
  runScripts();
}

function showNextPage() {
  if (!nextPage) return;
  const page = nextPage;
  nextPage = undefined;
  // If the visible page was only changed, it keeps its scroll position.
  const scrollPosition = overlay.hidden ? scrollY : 0;
  document.documentElement.className = page.documentElement.className;
  document.documentElement.lang = page.documentElement.lang;
  document.title = page.title;
  for (const oldElement of document.head.querySelectorAll('style, meta[name$="-player"]'))
    oldElement.remove();
  document.head.append(...page.head.querySelectorAll('style, meta[name$="-player"]'));
  document.body.className = page.body.className;
  document.body.replaceChildren(...page.body.childNodes, overlay);
  scrollTo(0, scrollPosition);
}

/** The addresses of the page’s scripts, which run after all parts have arrived. */
let nextScripts = [];
async function runScripts() {
  if (missingParts.size) return;
  showNextPage();
  const pageNumber = pageCount;
  const sources = [...new Set([...nextScripts, `${folder}site.js`])];
  nextScripts = [];
  // Browsers run each script only once. With the number in its address, they run it again for each page.
  await Promise.allSettled(sources.map((source) => import(`${source}?page=${pageNumber}`)));
  const isReplaced = pageNumber !== pageCount;
  if (isReplaced) return;
  sendToApp('doneScripts');
  highlightParts();
}

/** The selector of the parts that are highlighted, because the settings in the app concern them. */
let highlightedSelector = '';
function highlightParts() {
  for (const part of document.querySelectorAll('[data-lit]')) delete part.dataset.lit;
  const parts = highlightedSelector ? [...document.querySelectorAll(highlightedSelector)] : [];
  for (const part of parts) part.dataset.lit = '';
  if (!parts[0]) return;
  // This scrolls only the frame. `scrollIntoView` would also scroll the app around it.
  const { top, height } = parts[0].getBoundingClientRect();
  scrollTo(0, scrollY + top - Math.max(24, (innerHeight - height) / 2));
}

function showPart({ path, html }) {
  const places = missingParts.get(path);
  if (!places) {
    // This part was changed after the page had become visible.
    for (const place of document.querySelectorAll(`site-part[path="${CSS.escape(path)}"]`)) {
      fillPlace(place, html);
    }
    return;
  }
  missingParts.delete(path);
  for (const place of places) fillPlace(place, html);
  void runScripts();
}

function fillPlace(place, html) {
  const { body } = parseTemplate(html);
  for (const script of body.querySelectorAll('script')) script.remove();
  place.replaceChildren(...body.childNodes);
  requestParts(place);
}

addEventListener('message', ({ source, data }) => {
  if (source !== parent || typeof data !== 'string') return;
  const { overlay: isCovered, ready, page, part, lit: selector } = JSON.parse(data);
  if (isCovered) overlay.hidden = false;
  if (page) showPage(page);
  if (part) showPart(part);
  if (selector !== undefined) {
    highlightedSelector = selector;
    highlightParts();
  }
  if (ready) {
    overlay.hidden = true;
    sendToApp('overlayHidden');
  }
});

/** Opens links to the site’s other pages in the preview, and links to other sites in a new window. */
addEventListener('click', (event) => {
  const link = event.target.closest?.('a[href]');
  const address = link?.getAttribute('href');
  if (!link || event.defaultPrevented || address.startsWith('#')) return;
  event.preventDefault();
  if (/^[a-z]+:/i.test(address)) window.open(address, '_blank', 'noopener');
  else sendToApp(JSON.stringify({ nav: address }));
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

sendToApp('previewHolderReady');
