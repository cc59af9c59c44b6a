// Sends a visitor’s message to the club. The functions `proof`, `send` and `inWords` are in site.js, which is on every
// page.
const form = document.querySelector('[data-form="club"]');
const status = form?.querySelector('[role="status"]');

// Tells site.js to enable the button. site.js loads last, and the form needs its functions.
form?.toggleAttribute('data-ready', true);
form?.addEventListener('submit', async (event) => {
  event.preventDefault();
  const formData = new FormData(form);
  const field = (name) => String(formData.get(name) ?? '').trim();
  const button = form.querySelector('button');
  button.disabled = true;
  try {
    const senderName = `${field('first')} ${field('last')}`;
    const body = new URLSearchParams({
      c: field('c'),
      x: field('x'),
      to: field('to'),
      recaptchaToken: await window.proof('ContactWebMaster'),
      subject: `${window.inWords('A message from', 'Mensaje de')} ${senderName}`,
      content: [senderName, field('email'), field('phone'), '', field('message')].join('\n'),
    });
    await window.send(form, body, status);
    for (const part of form.children) part.hidden = !part.matches('.thanks');
    form.querySelector('.thanks').scrollIntoView({ block: 'center' });
  } catch {
    status.textContent = window.notSent();
  }
  button.disabled = false;
});
