// Sends a visitor’s message to the club. The functions `proof`, `send` and `inWords` are in site.js, which is on every
// page.
const form = document.querySelector('[data-form="club"]');
const status = form?.querySelector('[role="status"]');

// Until now, the button was disabled, because the form needs functions from site.js, which loads last. With this mark,
// site.js enables the button.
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
