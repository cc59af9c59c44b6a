// Shows in a frame of the app how a page of a club's website will be, before anybody publishes it.
const say = (text) => parent.postMessage(text, '*');
const overlay = document.querySelector('#overlay');
const style = document.querySelector('link[rel="stylesheet"]');
const folder = new URL('.', style.href).href;
/** The parts that the page waits for, by their path. */
let missing = new Map();
let drawn = 0;

/** The templates' own tags: parts are asked for, links lead nowhere by themselves, the rest is for the published page. */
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

/** The page that is drawn next, out of sight until all its parts are there. */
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
  // A page that was in sight is drawn again where the person was.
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

/** The page's own scripts run once all of it is there. */
let waiting = [];
async function runScripts() {
  if (missing.size) return;
  takeOver();
  const turn = drawn;
  const sources = [...new Set([...waiting, `${folder}site.js`])];
  waiting = [];
  // Each page runs them anew.
  await Promise.allSettled(sources.map((source) => import(`${source}?page=${turn}`)));
  if (turn !== drawn) return;
  say('doneScripts');
  light();
}

/** The part of the page that the app's settings are about. */
let lit = '';
function light() {
  for (const part of document.querySelectorAll('[data-lit]')) delete part.dataset.lit;
  const parts = lit ? [...document.querySelectorAll(lit)] : [];
  for (const part of parts) part.dataset.lit = '';
  if (!parts[0]) return;
  // Within the frame only: `scrollIntoView` would move the app around it, too.
  const { top, height } = parts[0].getBoundingClientRect();
  scrollTo(0, scrollY + top - Math.max(24, (innerHeight - height) / 2));
}

function showPart({ path, html }) {
  const places = missing.get(path);
  if (!places) {
    // It was changed while the page is in sight.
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

/** Links lead to other pages within the frame, and out of the site in a window of their own. */
addEventListener('click', (event) => {
  const link = event.target.closest?.('a[href]');
  const address = link?.getAttribute('href');
  if (!link || event.defaultPrevented || address.startsWith('#')) return;
  event.preventDefault();
  if (/^[a-z]+:/i.test(address)) window.open(address, '_blank', 'noopener');
  else say(JSON.stringify({ nav: address }));
});

// Nobody writes to the club from here.
addEventListener(
  'submit',
  (event) => {
    event.preventDefault();
    event.stopImmediatePropagation();
  },
  true,
);

say('previewHolderReady');
