// Adds menus, messages and videos to every published page. The page’s text is readable without this script.
/* global grecaptcha, inWords, notSent, send */

/** Returns the text in the club’s language. The site’s other scripts use this function too. */
window.inWords = (english, spanish) => (document.documentElement.lang === 'es' ? spanish : english);

/** Marks the current page in the menu. */
for (const link of document.querySelectorAll('.menu a[href]')) {
  const isCurrentPage =
    link.getAttribute('href') !== '#' &&
    link.host === location.host &&
    link.pathname.replace(/\/$/, '') === location.pathname.replace(/\/$/, '');
  if (isCurrentPage && !link.matches('.menu-club, .join')) link.setAttribute('aria-current', 'page');
}

/** Some menu items only open a submenu, and have no page of their own. */
for (const link of document.querySelectorAll('.has-menu > a[href="#"]')) {
  link.addEventListener('click', (event) => event.preventDefault());
}
const panel = document.querySelector('.menu-panel');
document.addEventListener('click', ({ target }) => {
  if (panel?.open && (!panel.contains(target) || target.closest('nav a'))) panel.open = false;
});
document.addEventListener('keydown', ({ key }) => {
  if (key !== 'Escape' || !panel?.open) return;
  panel.open = false;
  panel.querySelector('summary').focus();
});

/** Calls `onMissing` if a picture can’t be loaded, for example because another site has deleted it. */
function checkPicture(address, onMissing) {
  const picture = new Image();
  picture.onerror = onMissing;
  picture.src = address;
}
for (const place of document.querySelectorAll('[style*="url("]')) {
  const [, address] = /^url\("(.+?)"\)/.exec(getComputedStyle(place).backgroundImage) ?? [];
  // Browsers don’t load the background pictures of hidden elements, so there is nothing to check.
  if (!address || !place.getClientRects().length) continue;
  checkPicture(address, () => {
    place.style.backgroundImage = 'url("")';
    place.style.removeProperty('--wide');
  });
}
for (const picture of document.querySelectorAll('img[alt=""]')) {
  /** Replaces a missing portrait by an empty circle, and removes all other missing pictures. */
  const replacePicture = () => {
    const portrait = document.createElement('span');
    portrait.className = 'circle';
    picture.replaceWith(...(picture.closest('.avatar') ? [portrait] : []));
  };
  const mayHaveFailed = picture.complete && !picture.naturalWidth;
  if (mayHaveFailed) checkPicture(picture.currentSrc, replacePicture);
  else picture.onerror = replacePicture;
}

window.notSent = () =>
  inWords(
    'Something went wrong. Please try again in a moment.',
    'Algo ha fallado. Inténtalo de nuevo en un momento.',
  );

/** Sends a form and shows the visitor that it is being sent. Without an answer it fails after a minute. */
window.send = async (form, body, note) => {
  note.textContent = inWords('Sending…', 'Enviando…');
  const answer = await fetch(form.action, { method: 'POST', body, signal: AbortSignal.timeout(60_000) });
  if (!answer.ok || (await answer.text()) === 'error') throw new Error(answer.statusText);
};

/** Shows a short message for three seconds. */
function showNote(text) {
  const note = document.createElement('p');
  note.className = 'said';
  note.role = 'status';
  note.textContent = text;
  document.body.append(note);
  setTimeout(() => note.remove(), 3000);
}

for (const link of document.querySelectorAll('[data-copy]')) {
  link.addEventListener('click', async (event) => {
    event.preventDefault();
    if (navigator.share && matchMedia('(pointer: coarse)').matches) {
      await navigator.share({ title: document.title, url: link.href }).catch(() => undefined);
      return;
    }
    try {
      await navigator.clipboard.writeText(link.href);
      showNote(inWords('Link copied', 'Enlace copiado'));
    } catch {
      showNote(notSent());
    }
  });
}

/**
 * Opens a dialog and returns a function that closes it. Visitors can also close it with its cross, a tap outside or the
 * Escape key. The focus then returns to where it was.
 */
function openDialog(layer, onClose = () => undefined) {
  const previousFocus = document.activeElement;
  // Makes the rest of the page inert, so that the Tab key stays within the dialog.
  const elementsBehind = [...layer.parentElement.children].filter(
    (element) => element !== layer && !element.inert,
  );
  for (const element of elementsBehind) element.inert = true;
  layer.classList.add('show');
  layer.querySelector('input, [data-bs-dismiss], button')?.focus();
  const close = () => {
    layer.classList.remove('show');
    removeEventListener('keydown', onKey);
    layer.onclick = null;
    for (const element of elementsBehind) element.inert = false;
    onClose();
    previousFocus?.focus();
  };
  const onKey = ({ key }) => key === 'Escape' && close();
  addEventListener('keydown', onKey);
  layer.onclick = ({ target }) => {
    if (target === layer || target.closest('.close-pop, .close-modal')) close();
  };
  return close;
}

/** Plays videos in a dialog. The addresses of the players come from the page’s settings, not from the link. */
const videoDialog = document.querySelector('#modal-video');
for (const link of document.querySelectorAll('[data-film]')) {
  link.addEventListener('click', (event) => {
    const [, service, id] = /^(youtube|vimeo)_([\w-]+)$/.exec(link.dataset.film) ?? [];
    const player = document.querySelector(`meta[name="${service}-player"]`)?.content;
    if (!player || !videoDialog) return;
    event.preventDefault();
    const frame = document.createElement('iframe');
    frame.src = `${player}/${id}`;
    frame.allow = 'autoplay; fullscreen; picture-in-picture';
    frame.title = inWords('Video', 'Vídeo');
    const place = videoDialog.querySelector('.embed-container');
    place.replaceChildren(frame);
    openDialog(videoDialog, () => place.replaceChildren());
  });
}

/**
 * Shows the latest posts of a social media account in place of a link to it. They are loaded when the visitor scrolls
 * near the link.
 */
const feedObserver = new IntersectionObserver(
  (entries) => {
    const nearEntry = entries.find(({ isIntersecting }) => isIntersecting);
    if (!nearEntry) return;
    feedObserver.disconnect();
    const script = document.createElement('script');
    script.src = nearEntry.target.dataset.widgets;
    document.head.append(script);
  },
  { rootMargin: '400px' },
);
for (const link of document.querySelectorAll('[data-widgets]')) feedObserver.observe(link);

/** Returns a proof that a person is sending the form, if the site has a reCAPTCHA key. */
function proof(action) {
  const { key } = document.querySelector('script[data-key]')?.dataset ?? {};
  if (!key || !window.grecaptcha) return Promise.resolve(`person:${action}`);
  return new Promise((done) => grecaptcha.ready(() => done(grecaptcha.execute(key, { action }))));
}

document.querySelector('[data-ready] .button-brand')?.removeAttribute('disabled');

/** Lets visitors write to a member without seeing the member’s address. */
const messageDialog = document.querySelector('.contact-pop');
for (const card of document.querySelectorAll('a[targetid]')) {
  card.addEventListener('click', (event) => {
    event.preventDefault();
    if (!messageDialog) return;
    const form = messageDialog.querySelector('form');
    const note = form.querySelector('[role="status"]');
    const name = card.querySelector('strong')?.textContent.trim();
    messageDialog.querySelector('strong').textContent = name
      ? `${inWords('Write to', 'Escribe a')} ${name}`
      : inWords('Write a message', 'Escribe un mensaje');
    note.textContent = '';
    const close = openDialog(messageDialog);
    form.onsubmit = async (submitted) => {
      submitted.preventDefault();
      const button = form.querySelector('.button-brand');
      button.disabled = true;
      try {
        const body = new URLSearchParams({
          u: card.getAttribute('targetid'),
          c: messageDialog.dataset.club,
          recaptchaToken: await proof('ContactUser'),
          dataMap: JSON.stringify(Object.fromEntries(new FormData(form))),
        });
        await send(form, body, note);
        form.reset();
        close();
        showNote(inWords('Your message is on its way.', 'Tu mensaje está en camino.'));
      } catch {
        note.textContent = notSent();
      }
      button.disabled = false;
    };
  });
}
