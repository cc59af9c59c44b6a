// Sends what a visitor writes to the club. `proof` and the words are in site.js, which every page has.
const form = document.querySelector('[data-form="club"]');
const status = form?.querySelector('[role="status"]');

// Its button waits for site.js, which comes last.
form?.toggleAttribute('data-ready', true);
form?.addEventListener('submit', async (event) => {
  event.preventDefault();
  const written = new FormData(form);
  const field = (name) => String(written.get(name) ?? '').trim();
  const button = form.querySelector('button');
  button.disabled = true;
  status.textContent = '';
  try {
    const from = `${field('first')} ${field('last')}`;
    const body = new URLSearchParams({
      c: field('c'),
      x: field('x'),
      to: field('to'),
      recaptchaToken: await window.proof('ContactWebMaster'),
      subject: `${window.inWords('A message from', 'Mensaje de')} ${from}`,
      content: [from, field('email'), field('phone'), '', field('message')].join('\n'),
    });
    const answer = await fetch(form.action, { method: 'POST', body });
    if (!answer.ok || (await answer.text()) === 'error') throw new Error(answer.statusText);
    for (const part of form.children) part.hidden = !part.matches('.thanks');
    form.querySelector('.thanks').scrollIntoView({ block: 'center' });
  } catch {
    status.textContent = window.notSent();
  }
  button.disabled = false;
});
