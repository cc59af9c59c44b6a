// Requests the messages that are newer than the last one. The server answers as soon as there is one.
const list = document.getElementById('letters');
const time = new Intl.DateTimeFormat(undefined, { timeStyle: 'short' });

document.getElementById('day').addEventListener('click', () => fetch('/outbox/day', { method: 'POST' }));

let last = 0;
for (;;) {
  try {
    const answer = await fetch(`/outbox/letters?after=${last}`);
    if (!answer.ok) throw new Error('The server is starting');
    const { letters, restarted } = await answer.json();
    if (restarted) list.replaceChildren();
    for (const letter of letters) list.prepend(card(letter));
    last = letters.at(-1)?.id ?? (restarted ? 0 : last);
    document.getElementById('nothing').hidden = list.childElementCount > 0;
  } catch {
    await new Promise((again) => setTimeout(again, 1000));
  }
}

function card({ to, by, sentAt, subject, text, lotteryPicture, lotteryUrl, sponsors = [] }) {
  const head = element(
    'p',
    'to',
    element('span', 'clip', `${by === 'mail' ? 'Email' : 'Text message'} to ${to}`),
  );
  head.append(element('time', '', time.format(sentAt)));
  return element(
    'li',
    'card',
    head,
    subject && element('h2', '', subject),
    element('p', 'text', ...linked(text)),
    lotteryPicture && lotteryInvitation(lotteryPicture, lotteryUrl),
    sponsors.length && element('p', 'sponsors', ...sponsors.map(sponsorOf)),
  );
}

function sponsorOf({ name, picture, link }) {
  const logo = picture ? Object.assign(new Image(), { src: picture, alt: name }) : name;
  const made = element(link ? 'a' : 'span', '', logo);
  if (/^https?:/.test(link)) made.href = link;
  return made;
}

function lotteryInvitation(picture, url) {
  const link = element(
    'a',
    'invitation',
    Object.assign(new Image(), { src: picture, alt: 'The club’s lottery' }),
  );
  if (/^https?:/.test(url)) link.href = url;
  return link;
}

/** Creates an element. Strings are inserted as text, so that nothing a person typed becomes HTML. */
function element(name, className, ...content) {
  const made = document.createElement(name);
  made.className = className;
  made.append(...content.filter(Boolean));
  return made;
}

function linked(text) {
  return text.split(/(https?:\/\/\S+)/).map((part, index) => {
    if (index % 2 === 0) return part;
    const link = element('a', '', part);
    link.href = part;
    return link;
  });
}
